/*
 * Checks how rules are read from JSON and how reports about them are written. The helpers build
 * the JSON of one rule from its members; read takes it through record::from_json, while
 * read_posture_rules is given whole answers that map ids to rules. The report tests then join a
 * rule to a result, or to none, and compare the full text, so a change in key order or spelling
 * shows up here.
 */
#include <gmock/gmock.h>

#include "device_posture/report.h"
#include "events/capture.h"
#include "json/value.h"

namespace device_posture {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

const std::string first = "00000000-0000-0000-0000-000000000001";
const std::string second = "00000000-0000-0000-0000-000000000002";

// The members follow the id after a comma, so at least one must be given, without a trailing
// comma, or the text is not JSON.
std::string rule_text(const std::string& members, const std::string& id = first) {
  return R"({"id":")" + id + "\"," + members + "}";
}
auto read(const std::string& members) {
  return record::from_json<PostureCheck>(rule_text(members));
}
auto firewall(const std::string& more) { return read(R"("type":"firewall","check":{},)" + more); }
timing::DateTime at(std::string_view text) { return timing::DateTime::from_text(text).value(); }

TEST(PostureCheck, KindsAndTheirInputs) {
  using enum PostureCheckName;
  // An empty kind means that the rule is dropped. A type that is not known is kept as Unknown if
  // its check is absent or null, but dropped if the check is an object.
  const std::pair<const char*, std::optional<PostureCheckName>> cases[] = {
      {R"("check":{"x":1},"type":"serial_number")", SerialNumber},
      {R"("type":{"file":null},"check":{"path":"/a"})", File},
      {R"("type":"later")", Unknown},
      {R"("type":"later","check":null)", Unknown},
      {R"("type":"later","check":{})", {}},
      {R"("type":"firewall")", {}},
      {R"("type":"firewall","check":[])", {}},
      {R"("type":"application","check":{})", {}},
      {R"("check":{})", {}},
  };
  for (auto [members, kind] : cases) {
    auto answer = json::Value::parse("{\"" + first + "\":" + rule_text(members) + "}");
    auto rules = read_posture_rules(answer.value()).value();
    EXPECT_EQ(rules.empty() ? std::nullopt : std::optional(rules[0].ty.name()), kind) << members;
  }
  EXPECT_EQ(read(R"("type":"file","check":{"path":"/a//b/"})").value(),
            read(R"("type":"file","check":{"path":"/a/b"})").value());
}

TEST(PostureCheck, SchedulesAndPlatforms) {
  EXPECT_EQ(firewall(R"("schedule":"+5m")")->schedule->interval.count(), 300);
  // 4294967295 is the greatest count that is read, whatever the unit: times 3600 it gives
  // 15461882262000 seconds, which needs more than 32 bits. One more is refused below, even in
  // seconds.
  EXPECT_EQ(firewall(R"("schedule":"4294967295h")")->schedule->interval.count(), 15461882262000);
  for (std::string bad : {"", "m", "+m", "5", "-5m", "5d", "4294967296s"}) {
    EXPECT_THAT(firewall(R"("schedule":")" + bad + '"').error().to_text(),
                testing::StartsWith("invalid value: string \"" + bad +
                                    "\", expected a string like 5m, 1h, or null"));
  }
  EXPECT_TRUE(firewall(R"("match":[])")->should_run());
  EXPECT_TRUE(firewall(R"("match":[["mac"]])")->should_run());
  // The first condition alone would let the rule run; the second, which names no platform,
  // prevents it. One condition that holds is therefore not enough.
  EXPECT_FALSE(firewall(R"("match":[{"platform":"mac"},{}])")->should_run());
}

TEST(PostureCheck, ARuleThatDoesNotReadTakesNoOtherWithIt) {
  events::Capture log;
  // The rule under the second id has an unknown type and no check, so it is kept; the array under
  // the first id is what fails and makes the single log line.
  auto answer = json::Value::parse("{\"" + second + "\":" + rule_text(R"("type":"x")", second) +
                                   ",\"" + first + "\":[]}");
  auto rules = read_posture_rules(answer.value()).value();
  ASSERT_EQ(rules.size(), 1);
  EXPECT_EQ(rules[0].id.to_text(), second);
  EXPECT_THAT(log.lines(), ElementsAre(HasSubstr("Failed to parse posture check: ")));
  // A key that is not a UUID fails the whole answer, unlike a bad rule under a good key.
  EXPECT_FALSE(read_posture_rules(json::Value::parse(R"({"no id":{}})").value()));
}

TEST(Report, ReachesTheCommandLine) {
  auto check = read(R"("name":"n","schedule":"90s","match":[{"platform":"mac"}],)"
                    R"("type":"os_version","check":{})");
  PostureResult last{at("2024-05-01T13:45:09Z"), measured::OsVersion{.os_version = "15.1.0"}};
  // The schedule of 90 seconds is written as 1m, so the report does not carry the exact interval.
  auto sent = report_to_json({ReportablePostureResult::from(*check, last)});
  EXPECT_EQ(sent, R"([{"name":"n","description":"","id":")" + first +
                      R"(","schedule":"1m","match":[{"platform":"mac"}],"type":"os_version",)"
                      R"("result":{"executed":"2024-05-01T13:45:09Z","type":"os_version",)"
                      R"("os_version":"15.1.0","os_version_extra":null}}])");
  EXPECT_EQ(read_report(sent).value().at(0).to_text(),
            "Name: n\nDescription: \nType: OsVersion\nID: " + first +
                "\nSchedule: 1m\nConditions:\n  Platform: mac\n"
                "Last executed: 2024-05-01 13:45:09 UTC\nResults: \n"
                "  os_version: 15.1.0\n  os_version_extra: null\n");
}

TEST(Report, DescribesARuleThatHasNotRun) {
  auto check =
      read(R"("type":"client_certificate_v2","check":{"certificate_id":"c",)"
           R"("check_private_key":true,"extended_key_usage":["serverAuth"],"locations":{}})");
  // The argument is a list of rows, which selects the other overload. Without a result the last
  // row is "pending", and no "executed" row appears.
  EXPECT_EQ(report_to_json({display_ux(check.value(), std::nullopt)}),
            R"([[["ClientCertificateV2 { certificate_id: \"c\", cn: None, certificate: None, )"
            R"(check_private_key: true, extended_key_usage: Some([Unsupported]), locations: )"
            R"(CertificateLocations { trust_stores: [], paths: [] }, subject_alternative_names: )"
            R"(None }",""],["name",""],["description",""],["pending",""]]])");
}

}  // namespace
}  // namespace device_posture
