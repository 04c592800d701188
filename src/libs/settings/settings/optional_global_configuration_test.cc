/*
 * Checks how layers combine, how one is read from TOML and what the built-in one holds. The
 * merging tests pair merge() with fields(), which must agree on what counts as set. Other tests
 * compare the described members of two records with the settings table, so that no name drifts
 * apart unnoticed. The TOML tests compare whole records on success and the start of the message on
 * failure.
 */
#include "settings/optional_global_configuration.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "async/testing.h"
#include "async/time.h"
#include "record/fields.h"
#include "settings/built_in_defaults.h"
#include "settings/network_policy_settings.h"
#include "settings/user_overrides.h"
#include "toml/toml.h"

namespace settings {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;

TEST(SettingsLayer, IsReplacedWholeByAStrongerOne) {
  OptionalGlobalConfiguration weaker;
  weaker.always_on = true;
  weaker.onboarding = true;
  weaker.fallback_domains = {{FallbackDomain{.suffix = "corp"}}};
  OptionalGlobalConfiguration stronger;
  stronger.always_on = false;
  // Set but empty. It has a value, so it replaces the weaker list instead of leaving `corp` in
  // place.
  stronger.fallback_domains.emplace();
  stronger.vayl_connector_token = ConnectorTokenV0();

  OptionalGlobalConfiguration merged = weaker;
  // A layer that sets nothing must leave all values as they were.
  merged.merge({});
  EXPECT_EQ(merged, weaker);
  merged.merge(stronger);
  EXPECT_EQ(merged.always_on, false);
  EXPECT_EQ(merged.onboarding, true);
  EXPECT_EQ(merged.fallback_domains, std::vector<FallbackDomain>());
  EXPECT_TRUE(merged.vayl_connector_token);

  // No source is recorded for the token.
  EXPECT_THAT(stronger.fields(), ElementsAre(FieldName::AlwaysOn, FieldName::FallbackDomains));
}

ASYNC_TEST(SettingsLayer, DoesNotCountWithATimeThatHasPassed) {
  OptionalGlobalConfiguration weaker;
  weaker.dns_log_until = FutureSystemTime{async::wall_now() + 1h};
  OptionalGlobalConfiguration stronger;
  stronger.dns_log_until = FutureSystemTime{async::wall_now() - 1s};
  // An end equal to the present still counts, so this one is listed and merged, while the one
  // above, a second earlier, is not.
  stronger.qlog_log_until = FutureSystemTime{async::wall_now()};
  EXPECT_THAT(stronger.fields(), ElementsAre(FieldName::QlogLogUntil));

  OptionalGlobalConfiguration merged = weaker;
  merged.merge(stronger);
  EXPECT_EQ(merged.dns_log_until, weaker.dns_log_until);
  EXPECT_EQ(merged.qlog_log_until, stronger.qlog_log_until);
  // Nothing in the body waits, so this statement is what makes it a coroutine.
  co_return;
}

// The members of a layer's record that are described but no settings, or the other way round.
template <class Record>
std::vector<std::string_view> members_apart() {
  // Sets keep both ranges sorted, as set_symmetric_difference() needs. The result is sorted too,
  // which lets the test below name its elements in order.
  std::set<std::string_view> described, settings;
  for (const auto& field : record::fields_of<Record>()) described.insert(field.name());
// The condition depends on the template parameter, so a key that the record lacks makes it false
// instead of breaking the build.
#define SETTING(type, key, ...) \
  if constexpr (requires(Record record) { record.key; }) settings.insert(#key);
#include "settings/table.inc"
  std::vector<std::string_view> apart;
  std::ranges::set_symmetric_difference(described, settings, std::back_inserter(apart));
  return apart;
}

// Layers carry settings by their name: one that is misspelt would be lost. One that the description
// leaves out would not get into the file.
TEST(SettingsLayer, TakesAllSettingsOfItsRecord) {
  // These names are the accepted exceptions. A described member whose name is not in the table
  // would turn up as a further one.
  EXPECT_THAT(members_apart<UserOverrides>(), ElementsAre("restricted_by", "version"));
  EXPECT_THAT(members_apart<NetworkPolicySettings>(),
              ElementsAre("is_partial", "virtual_networks"));
}

// ---- The built-in layer ----

TEST(BuiltInDefaults, SetWhatHoldsUntilSomebodyElseDoes) {
  OptionalGlobalConfiguration defaults = built_in_defaults();
  // fields() leaves out settings without a field name, so the layer may set more than these 15.
  EXPECT_EQ(defaults.fields().size(), 15);
  EXPECT_EQ(defaults.proxy_port, 40000);
  EXPECT_EQ(defaults.tunnel_provider, TunnelProvider::Daemon);
  ASSERT_TRUE(defaults.fallback_domains);
  EXPECT_EQ(defaults.fallback_domains->size(), 14);
  EXPECT_EQ(defaults.fallback_domains->at(3), FallbackDomain{.suffix = "home.arpa"});
}

// Gives an empty text when the layer can be read. Such a result fails the StartsWith() check
// below, because every expected message there has some text.
std::string read(std::string_view toml) {
  auto layer = record::from_document<OptionalGlobalConfiguration>(toml::parse(toml));
  return layer ? "" : layer.error().message;
}

TEST(SettingsLayer, IsReadFromToml) {
  // Keys must match in case, so `Always_on` is ignored. So are the last two lines, whose members
  // have no key; they cause no error either.
  auto layer = record::from_document<OptionalGlobalConfiguration>(toml::parse(R"(
      disable_for_networks = ["b", "a", "b"]
      override_qz_api = "192.0.2.1"
      override_endpoint = "[2001:db8::1]:4443"
      tunnel_receive_buffer_bytes = 16777216
      managed_network_probe_count = -1
      auth_client_secret = ""
      dns = { doh_ips = ["192.0.2.1"] }
      lan_allow_settings = { lan_allow_minutes = 5 }

      # Not settings here:
      Always_on = true
      unpause_time = { secs = 1, nanos = 0 }
      allow_managed_deployments = true
  )"));
  ASSERT_TRUE(layer) << layer.error().to_text();
  OptionalGlobalConfiguration expected;
  // Three names are written, `b` twice. They come out sorted and without the repetition.
  expected.disable_for_networks = {{"a", "b"}};
  expected.override_api_endpoint = ip::Address(192, 0, 2, 1);
  expected.override_vayl_endpoint = *ip::SocketAddress::from_text("[2001:db8::1]:4443");
  // The document asks for 16777216, twice as much, and gets this size.
  expected.tunnel_receive_buffer_bytes = TunnelReceiveBuffer(8388608);
  expected.managed_network_probe_count = ManagedNetworkProbeCount::from_form(-1).value();
  // An empty secret in the document is a value, not an unset one.
  expected.auth_client_secret.emplace();
  expected.dns_policy = DnsPolicy{.doh_ips = {ip::Address(192, 0, 2, 1)}};
  expected.lan_allow_settings = LanAllowSettings{.minutes = LanAllowMinutes{5}};
  // If the records differ, this prints both as text.
  EXPECT_EQ(record::to_debug(*layer), record::to_debug(expected));
  EXPECT_EQ(*layer, expected);
}

TEST(SettingsLayer, IsNotReadFromTomlThatIsWrong) {
  // The first case writes one member under both of its keys, and the message names the main key
  // although the other one came second. The port 70000 is above 65535, the largest u16.
  for (auto [toml, error] : std::initializer_list<std::pair<std::string_view, std::string_view>>{
           {"override_api_endpoint = '::1'\noverride_qz_api = '::1'",
            "duplicate field `override_api_endpoint`"},
           {"proxy_port = 70000", "invalid value: integer `70000`, expected u16"},
           {"pmtud_search_interval_secs = 0", "invalid value: integer `0`, expected a nonzero u64"},
           {"managed_network_probe_count = -2", "-2 is not -1 (continuous) or a count"},
           {"auth_client_secret = 5", "invalid type: integer, expected a string"},
           {"post_quantum = true", "wanted string or table"},
           {"operation_mode = 'Fast'",
            "unknown variant `Fast`, expected one of `DnsOverHttps`, `DnsOverTls`, `Vayl`, "
            "`VaylWithDnsOverHttps`, `VaylWithDnsOverTls`, `VaylProxy`, `PostureOnly`, "
            "`TunnelOnly`"},
       }) {
    EXPECT_THAT(read(toml), testing::StartsWith(error)) << toml;
  }
}

}  // namespace
}  // namespace settings
