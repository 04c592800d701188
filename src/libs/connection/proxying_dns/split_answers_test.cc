#include "proxying_dns/split_answers.h"

#include <gmock/gmock.h>

namespace proxying_dns {
namespace {

dns::Name name(std::string_view text) { return *dns::Name::from_text(text); }

// Or any server could have addresses routed by adding a record of a listed host to its answers.
TEST(SplitAnswers, LeaveOutAdditionalRecordsThatNoAnswerLeadsTo) {
  using dns::Record;
  const ip::Address address(192, 0, 2, 1);
  dns_resolver::Lookup lookup{
      .question = {name("www.example."), dns::RecordType::NS},
      .answers = {Record::of_target(name("www.example."), dns::RecordType::CNAME, 60,
                                    name("zone.example.")),
                  Record::of_target(name("zone.example."), dns::RecordType::NS, 60,
                                    name("ns.example."))},
      .additionals = {Record::of_address(name("NS.example."), 60, address),
                      Record::of_address(name("bank.example."), 60, address)}};
  using Data = decltype(split_tunnel::AnswerRecord::data);
  EXPECT_THAT(records_to_check(lookup),
              testing::ElementsAre(testing::FieldsAre("www.example.", Data("zone.example.")),
                                   testing::FieldsAre("NS.example.", Data(address))));
}

}  // namespace
}  // namespace proxying_dns
