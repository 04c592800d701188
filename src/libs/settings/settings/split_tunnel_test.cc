#include "settings/split_tunnel.h"

#include <gtest/gtest.h>

#include "events/capture.h"
#include "json/value.h"
#include "record/describe.h"
#include "record/outcome.h"
#include "settings/anycast.h"
#include "settings/local_network.h"
#include "settings/split_route.h"
#include "toml/toml.h"

using record::rewritten;
using namespace settings;

namespace {

struct Preferences {
  std::optional<SplitConfig> split_config;
  RECORD(Preferences);
};
DESCRIBE_RECORD(Preferences) { record.field("split_config", split_config).flattened(); }

TEST(SplitConfig, IsToldByItsKeys) {
  struct Case {
    std::string_view text, result;
  };
  constexpr std::string_view no_match =
      "data did not match any variant of untagged enum SplitConfig at line 1 column ";
  for (auto [text, result] : {
           Case{R"({"excluded_ips":[["10.1.2.3/8",null]],"excluded_hosts":[["a.example","A"]]})",
                ""},
           Case{R"({"included_ips":[],"included_hosts":[]})", ""},
           Case{R"({"included_ips":[],"included_hosts":[],"excluded_ips":[],"excluded_hosts":[]})",
                R"({"excluded_ips":[],"excluded_hosts":[]})"},
           Case{R"({"included_ips":[],"included_hosts":[],"excluded_ips":[]})",
                R"({"included_ips":[],"included_hosts":[]})"},
           Case{R"({"excluded_ips":[]})", "{}"},
           Case{R"({"excluded_ips":[["10.0.0.1",null]],"excluded_hosts":[]})", "{}"},
           Case{R"({"excluded_ips":[["10.0.0.1/33",null]],"excluded_hosts":[]})", "{}"},
           Case{R"({"excluded_ips":[["10.0.0.1/32"]],"excluded_hosts":[]})", "{}"},
           Case{R"({"excluded_ips":[["10.0.0.1/32",null,1]],"excluded_hosts":[]})", "{}"},
           Case{R"({"ips":[],"hosts":[]})", "{}"},
       }) {
    EXPECT_EQ(rewritten<Preferences>(text), result.empty() ? text : result) << text;
    std::string nested =
        result == "{}" ? std::string(no_match) + std::to_string(text.size()) : std::string(result);
    EXPECT_EQ(rewritten<SplitConfig>(text), nested.empty() ? text : nested) << text;
  }
  EXPECT_EQ(record::shown<SplitConfig>(
                R"({"included_ips":[["10.0.0.0/8","x"]],"included_hosts":[["a",null]]})"),
            R"(Include { ips: [(10.0.0.0/8, Some("x"))], hosts: [("a", None)] })");
}

TEST(SplitConfig, NeedsDescriptionsInToml) {
  auto config = record::from_document<SplitConfig>(
      toml::parse("included_ips = [['10.0.0.0/8', '']]\nincluded_hosts = []"));
  ASSERT_TRUE(config) << config.error().to_text();
  EXPECT_EQ(config->ips.at(0).description, "");
  EXPECT_FALSE(record::from_document<SplitConfig>(
      toml::parse("included_ips = [['10.0.0.0/8']]\nincluded_hosts = []")));
}

struct Policy {
  std::optional<SplitConfig> split_config;
  std::optional<LanAllowSettings> lan_allow_settings;
  std::optional<AnycastSplitIps> anycast_split_ips;
  RECORD(Policy);
};
DESCRIBE_RECORD(Policy) {
  record.field("split_config", split_config)
      .as(to_policy_form, from_policy_form)
      .flattened()
      .lenient();
  record.field("lan_allow_settings", lan_allow_settings).flattened();
  record.field("anycast_split_ips", anycast_split_ips).flattened();
}

// The part of the policy that the members of `text` make up.
std::string policy_with(std::string_view text) {
  std::string policy = rewritten<Policy>(text);
  std::string_view rest =
      R"(,"lan_allow_minutes":null,"lan_allow_subnet_size":24,"always_exclude":[],"always_include":[]})";
  return policy.ends_with(rest) ? policy.substr(0, policy.size() - rest.size()) + "}" : policy;
}

TEST(SplitConfig, StandsInPoliciesAsAListOfRoutes) {
  struct Case {
    std::string_view text, result;
  };
  for (auto [text, result] : {
           Case{"{}", R"({"exclude":null})"},
           Case{R"({"exclude":null})", R"({"exclude":null})"},
           Case{R"({"exclude":[]})", R"({"exclude":[]})"},
           Case{R"({"Exclude":[]})", R"({"exclude":null})"},
           Case{R"({"include":[],"exclude":null})", R"({"include":[]})"},
           // Networks come first, and a bare address is a network of its own.
           Case{R"({"include":[{"host":"a","x":1},{"address":"::1","description":"d"},)"
                R"({"address":"10.0.0.1","host":"b"},{"address":"?","host":"c"}]})",
                R"({"include":[{"address":"::1/128","description":"d"},)"
                R"({"address":"10.0.0.1/32","description":null},)"
                R"({"host":"a","description":null},{"host":"c","description":null}]})"},
           // One that is no route spoils the list.
           Case{R"({"include":[{"host":"a"},{}]})", R"({"exclude":null})"},
           Case{R"({"include":[["a",null]]})", R"({"exclude":null})"},
       }) {
    EXPECT_EQ(policy_with(text), result) << text;
  }
}

TEST(SplitConfig, LeavesOutWhatIsNoRouteInAManagedPolicy) {
  events::Capture log("settings");
  auto entries = json::Value::parse(R"([{"address":"10.0.0.0/8"},{"x":1},{"host":"a"}])");
  auto [ips, hosts] = extract_split_config(*entries->as_array());
  EXPECT_EQ(ips.size(), 1u);
  EXPECT_EQ(hosts.size(), 1u);
  ASSERT_EQ(log.lines().size(), 1u);
  EXPECT_EQ(log.lines()[0],
            R"(WARN settings::split_route: Invalid split tunnel route: {"x":1} - data did not )"
            "match any variant of untagged enum SplitRoute");
}

TEST(FlattenedSettings, AreSetUnlessTheyDoNotRead) {
  auto members = [](std::string_view text) {
    std::string policy = rewritten<Policy>(text);
    return policy.substr(policy.find(',') + 1);
  };
  EXPECT_EQ(members("{}"),
            R"("lan_allow_minutes":null,"lan_allow_subnet_size":24,"always_exclude":[],)"
            R"("always_include":[]})");
  EXPECT_EQ(members(R"({"lan_allow_subnet_size":null,"always_include":[{"ip":"::0:1","x":1}]})"),
            R"("always_exclude":[],"always_include":[{"ip":"::1"}]})");
  EXPECT_EQ(
      members(R"({"lan_allow_minutes":5,"lan_allow_subnet_size":40,"always_exclude":["::1"]})"),
      R"("lan_allow_minutes":5,"lan_allow_subnet_size":40})");
}

TEST(LanAllowSettings, AreLimitedWhenTheyAreUsed) {
  using namespace std::chrono_literals;
  EXPECT_EQ(SubnetSize{0}.get(), 8u);
  EXPECT_EQ(SubnetSize{24}.get(), 24u);
  EXPECT_EQ(SubnetSize{40}.get(), 31u);
  EXPECT_EQ(LanAllowMinutes{0}.get(), LanAllowType::until_reconnect());
  EXPECT_EQ(LanAllowMinutes{500}.get(), LanAllowType::for_duration(2h));
  EXPECT_EQ(LanAllowType::for_duration(90700ms).to_text(), "for 90 seconds");
}

TEST(AnycastSplitIps, KeepTheServicesAddressesOutForOrganisationsOnly) {
  events::Capture log("settings");
  AnycastSplitIps configured{.always_exclude = {ip::Address(192, 0, 2, 1)}};
  EXPECT_TRUE(configured.excludes({}).empty());
  EXPECT_EQ(configured.excludes(Organization{"acme"}), configured.always_exclude);
  EXPECT_TRUE(log.lines().empty());
  EXPECT_EQ(AnycastSplitIps().excludes(Organization{"acme"}).size(), 2u);
  EXPECT_EQ(log.lines().size(), 1u);
}

}  // namespace
