#include "proxying_dns/split_answers.h"

#include <gmock/gmock.h>

namespace proxying_dns {
namespace {

dns::Name name(std::string_view text) { return *dns::Name::from_text(text); }

using dns::Record;
using dns::RecordType;
using testing::ElementsAre;
using testing::FieldsAre;
using Data = decltype(split_tunnel::AnswerRecord::data);

const ip::Address address(192, 0, 2, 1);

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
  EXPECT_THAT(records_to_check(lookup, [](auto&) { return true; }),
              ElementsAre(FieldsAre("www.example.", Data("zone.example.")),
                          FieldsAre("ns.example.", Data(address))));
}

// The resolver of a strange network could else name a listed host itself.
TEST(SplitAnswers, CountForTheNamesThatTheServerSpeaksFor) {
  dns_resolver::Lookup lookup{
      .question = {name("wiki.corp."), RecordType::A},
      .answers = {alias("bank.example.", "b.corp."), alias("wiki.corp.", "a.corp."),
                  alias("a.corp.", "bank.example."),
                  Record::of_address(name("b.corp."), 60, address)}};
  EXPECT_THAT(
      records_to_check(lookup, [](auto& asked) { return name("corp.").covers(asked); }),
      ElementsAre(FieldsAre("a.corp.", Data("b.corp.")), FieldsAre("wiki.corp.", Data("a.corp.")),
                  FieldsAre("b.corp.", Data(address))));
}

}  // namespace
}  // namespace proxying_dns
