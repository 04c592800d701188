#include "dns_log/entry.h"

#include <gtest/gtest.h>

#include "dns_resolver/lookup.h"
#include "dns_resolver/net_error.h"
#include "dns_testing/servers.h"

namespace dns_log {
namespace {

using namespace std::chrono_literals;
using namespace std::string_literals;
using dns::Record;
using dns_resolver::NetError;
using dns_testing::name;
using enum dns::RecordType;

DnsLogEntry entry_of(const dns_resolver::Result<dns_resolver::Lookup>& result) {
  return DnsLogEntry::create({.kind = DnsResolverOrigin::Kind::Specific, .domain = "corp."},
                             DnsResolverPath::Lookup, {"A", "a."}, result, 1999600us);
}

TEST(DnsLogEntry, SortsRecordsAndWritesBothForms) {
  auto entry = entry_of(
      dns_resolver::Lookup{.question = {name("a."), A},
                           .answers = {Record::of_target(name("a."), CNAME, 1, name("b.")),
                                       Record::of_address(name("b."), 1, {192, 0, 2, 1})},
                           .authorities = {Record::of_target(name("b."), NS, 1, name("ns."))}});
  EXPECT_EQ(
      entry.to_text(),
      R"(via specific (corp.) (lookup) NoError 1999ms query:("A", "a.") )"
      R"(answers:[("A", "b.", "192.0.2.1")] authority:[] additional:[("CNAME", "a.", "b.")])");
  EXPECT_EQ(
      entry.to_json(),
      R"j({"origin":"specific (corp.)","path":"lookup","status":"NoError","duration_ms":2000,)j"
      R"("query":["A","a."],"answers":[["A","b.","192.0.2.1"]],)"
      R"("additional":[["CNAME","a.","b."]]})");
}

TEST(DnsLogEntry, TellsFailuresApart) {
  auto negative = [](dns::ResponseCode code) {
    return dns_resolver::NoRecords{
        {}, code, {Record::of_soa(name("z."), 1, {name("ns."), name("m."), 1, -2, 3, 4, 5})}};
  };
  for (const auto& [error, status] : std::initializer_list<std::pair<NetError, std::string>>{
           {negative(dns::ResponseCode::NoError), R"("NoRecords")"},
           {negative(dns::ResponseCode::NxDomain), R"("NxDomain")"},
           {negative(dns::ResponseCode::Refused), R"("UnknownError")"},
           {NetError::Kind::timeout, R"("Timeout")"},
           {{NetError::Kind::fixed_message, "Refused"},
            R"j({"ServFail":"Message(\"Refused\")"})j"}}) {
    std::string json = entry_of(std::unexpected(error)).to_json();
    EXPECT_TRUE(json.contains(R"("status":)" + status)) << json;
    EXPECT_EQ(json.contains(R"("authority":[["SOA","z.","ns. m. 1 -2 3 4 5"]])"),
              error.no_records() != nullptr);
  }
}

TEST(DnsLogEntry, ShowsAnyData) {
  auto data = [](dns::RecordType type, std::string bytes) {
    return rdata_to_string({{}, type, dns::RecordClass::IN, 1, bytes});
  };
  EXPECT_EQ(data(TXT, "\1a\1\xff"), "a  \uFFFD  ");
  EXPECT_EQ(data(MX, "\0\12\1m\0"s), "MX { preference: 10, exchange: m. }");
  EXPECT_EQ(data(A, "short"), "Unknown A");
  EXPECT_EQ(data(dns::RecordType{65280}, ""), "Unknown Unknown");
}

}  // namespace
}  // namespace dns_log
