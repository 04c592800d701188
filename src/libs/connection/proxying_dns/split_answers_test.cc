/*
 * Feeds made-up lookups to hosts_to_check() and compares the hosts that come out, with their names
 * in order from the address back to the question. The cases cover records that nothing leads to,
 * names that the server does not speak for, circles, and answers of excessive size. No server or
 * route is involved.
 */
#include "proxying_dns/split_answers.h"

#include <gmock/gmock.h>

#include <ctime>

namespace proxying_dns {
namespace {

dns::Name name(std::string_view text) { return *dns::Name::from_text(text); }

using dns::Record;
using dns::RecordType;
using testing::ElementsAre;
using testing::FieldsAre;

const ip::Address address(192, 0, 2, 1);

bool believe_all(const dns::Name&) { return true; }

Record alias(std::string_view of, std::string_view target) {
  return Record::of_target(name(of), RecordType::CNAME, 60, name(target));
}

// Or any server could have addresses routed by adding a record of a listed host to its answers.
TEST(SplitAnswers, LeaveOutRecordsThatTheQuestionDoesNotLeadTo) {
  dns_resolver::Lookup lookup{
      .question = {name("www.example."), RecordType::NS},
      .answers = {alias("www.example.", "zone.example."),
                  Record::of_target(name("zone.example."), RecordType::NS, 60, name("ns.example.")),
                  alias("other.example.", "bank.example."),
                  Record::of_address(name("bank.example."), 60, address)},
      .additionals = {alias("ns.example.", "bank.example."),
                      Record::of_address(name("NS.example."), 60, address),
                      Record::of_address(name("bank.example."), 60, address)}};
  EXPECT_THAT(hosts_to_check(lookup, believe_all),
              ElementsAre(FieldsAre(ElementsAre("ns.example."), ElementsAre(address))));
}

// The resolver of a strange network could else name a listed host itself.
TEST(SplitAnswers, CountForTheNamesThatTheServerSpeaksFor) {
  // The chain is wiki.corp, a.corp, bank.example, b.corp, although its records arrive in another
  // order. bank.example passes the walk on but is missing from the names.
  dns_resolver::Lookup lookup{
      .question = {name("wiki.corp."), RecordType::A},
      .answers = {alias("bank.example.", "b.corp."), alias("wiki.corp.", "a.corp."),
                  alias("a.corp.", "bank.example."),
                  Record::of_address(name("b.corp."), 60, address)}};
  EXPECT_THAT(hosts_to_check(lookup, [](auto& asked) { return name("corp.").covers(asked); }),
              ElementsAre(FieldsAre(ElementsAre("b.corp.", "a.corp.", "wiki.corp."),
                                    ElementsAre(address))));
}

TEST(SplitAnswers, SurviveCircles) {
  // Both aliases back to a.example meet a name that is already known and are dropped, so following
  // alias_of from b.example ends at a.example.
  dns_resolver::Lookup lookup{
      .question = {name("a.example."), RecordType::A},
      .answers = {alias("a.example.", "a.example."), alias("a.example.", "b.example."),
                  alias("b.example.", "a.example."),
                  Record::of_address(name("b.example."), 60, address)}};
  EXPECT_THAT(
      hosts_to_check(lookup, believe_all),
      ElementsAre(FieldsAre(ElementsAre("b.example.", "a.example."), ElementsAre(address))));
}

// A strange network's resolver may answer with as much as fits into 64 KB.
TEST(SplitAnswers, AreFollowedForSixteenStepsAndHoldUpNobodyWithMore) {
  // Chains 0.lan => 1.lan and so on, with every address record at the last name. With no aliases
  // that is the question itself.
  auto hosts_behind = [](int aliases, int addresses) {
    dns_resolver::Lookup lookup{.question = {name("0.lan."), RecordType::A}};
    for (int i = 0; i < aliases; ++i)
      lookup.answers.push_back(alias(std::to_string(i) + ".lan.", std::to_string(i + 1) + ".lan."));
    const dns::Name last = name(std::to_string(aliases) + ".lan.");
    for (int i = 0; i < addresses; ++i)
      lookup.answers.push_back(Record::of_address(last, 60, address));
    return hosts_to_check(lookup, believe_all);
  };
  // Sixteen steps reach 16.lan, which makes 17 names with 0.lan.
  EXPECT_EQ(hosts_behind(16, 1).at(0).names.size(), 17);
  EXPECT_THAT(hosts_behind(0, 1000).at(0).addresses, ElementsAre(address)) << "each is logged";
  const std::clock_t began = std::clock();
  // The addresses belong to 1950.lan, far behind the last step, so no host has any. The clock
  // counts processor time, not waiting.
  EXPECT_TRUE(hosts_behind(1950, 1000).empty());
  EXPECT_LT(std::clock() - began, CLOCKS_PER_SEC);
}

}  // namespace
}  // namespace proxying_dns
