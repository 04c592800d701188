/*
 * Checks the JSON that settings_output makes for scripts, not its text. The helpers give a source
 * to just the fields a test names, so each test picks what may appear. Results are compared as
 * serialized text, which makes the order of the keys part of what is tested. The last test goes
 * through the settings table instead of a fixed choice, so that a setting newly added there fails
 * it until it is either listed or named as left out.
 */
#include "vayl_cli/settings_output.h"

#include <gmock/gmock.h>

#include "async/time.h"
#include "settings/field_name.h"
#include "settings/global_configuration.h"

namespace vayl_cli {
namespace {

using F = settings::FieldName;
using settings::SettingsSource;

// A field not named here has no source and stays out of the result, even if the configuration
// holds a value for it.
json::Value listing(const settings::GlobalConfiguration& config, const std::vector<F>& fields) {
  settings::Sources sources;
  for (F field : fields) sources[field] = SettingsSource::UserSet;
  return settings_output({std::make_shared<settings::GlobalConfiguration>(config), sources}).json;
}

std::string values(const settings::GlobalConfiguration& config, const std::vector<F>& fields) {
  return listing(config, fields).find("settings")->to_json();
}

TEST(SettingsOutput, HasOnlyWhatHasASourceAndAValue) {
  settings::GlobalConfiguration config;
  config.auth_client_secret = secret::Text("hush");
  // Long past, so it has no end left to show, although the field has a value and a source.
  config.dns_log_until = {timing::WallTime(std::chrono::seconds(1))};
  EXPECT_EQ(
      listing(config, {F::SupportUrl, F::DnsLogUntil, F::DnsSearchSuffixes, F::AuthClientSecret})
          .to_json(),
      R"({"settings":{},"sources":{}})");
  // These three are made into JSON before they are added, so absence shows as null. They come in
  // the order of their fields, not in that of the vector.
  EXPECT_EQ(
      values(config, {F::VersionConfig, F::EmergencyDisconnect, F::GlobalAccelerationOverride}),
      R"({"emergency_disconnect":null,"version_config":null,"global_acceleration_override":null})");
}

// The sources follow the calls: exceptions, organization, routing. The settings follow the fields,
// which puts the endpoint first; within a field, split_tunnel_ips and config_type move to the end
// because they come from add_last.
TEST(SettingsOutput, SettingsAndSourcesHaveOrdersOfTheirOwn) {
  settings::GlobalConfiguration config;
  config.override_vayl_endpoint = ip::SocketAddress::from_text("[::1]:443").value();
  config.split_config.hosts = {{.host = "a.example"}};
  config.config_name = settings::NamedConfig{"work"};
  EXPECT_EQ(
      listing(config, {F::SplitConfig, F::OverrideVaylEndpoint, F::LocalPolicyConfigName})
          .to_json(),
      R"({"settings":{"override_vayl_endpoint":"[::1]:443","split_tunnel_mode":"exclude",)"
      R"("split_tunnel_hosts":[{"value":"a.example","description":""}],"split_tunnel_ips":[],)"
      R"("mdm_config":"work","config_type":"mdm"},)"
      R"("sources":{"split_tunnel_mode":"user_set","split_tunnel_ips":"user_set",)"
      R"("split_tunnel_hosts":"user_set","config_type":"user_set","mdm_config":"user_set",)"
      R"("override_vayl_endpoint":"user_set"}})");
}

TEST(SettingsOutput, ValuesAreThoseThatTakeEffectInTheUnitsOfTheirNames) {
  settings::GlobalConfiguration config;
  config.auto_connect = 90;
  config.operation_mode = settings::OperationMode::vayl_proxy(1080);
  // Set, but 0 means off, so the flag is false and captive_portal_firewall_off_secs is absent.
  config.captive_portal = 0;
  config.non_primary_dns = true;
  // Both numbers come out changed, the 200 minutes as 120 and the subnet size 4 as 8, which shows
  // that the listing takes the effective values.
  config.lan_allow_settings = {{{200}}, {4}};
  EXPECT_EQ(values(config, {F::AutoConnect, F::OperationMode, F::CaptivePortal, F::NonPrimaryDns,
                            F::LanAllowSettings}),
            R"({"auto_connect_after_min":1,"operation_mode":"proxy","proxy_port":1080,)"
            R"("captive_portal_detection_enabled":false,"set_as_primary_dns_server":false,)"
            R"("lan_access_allowed":true,"lan_access_ends_in_min":120,"lan_subnet_size":8})");
}

TEST(SettingsOutput, RecordsHaveFormsForScripts) {
  settings::GlobalConfiguration config;
  config.fallback_domains = {{.suffix = "corp"}};
  config.anycast_split_ips.always_exclude = {ip::Address(192, 0, 2, 1)};
  config.external_emergency_signal_settings = {
      url::IpUrl::from_text("https://192.0.2.1/").value(), {0xab}, std::chrono::seconds(90)};
  // A default-constructed count has the form -1; left unset, it would not be listed at all.
  config.managed_network_probe_count.emplace();
  EXPECT_EQ(values(config, {F::FallbackDomains, F::AnycastSplitIps, F::FirewallScope,
                            F::ExternalEmergencySignalSettings, F::ManagedNetworkProbeCount}),
            R"({"fallback_domains":[{"domain":"corp","description":"","dns_servers":[]}],)"
            R"("anycast_split_ips":{"always_exclude":["192.0.2.1"],"always_include":[]},)"
            R"("firewall_scope":"All interfaces",)"
            R"("external_emergency_signal_config":{"url":"https://192.0.2.1/","fingerprint":"ab",)"
            R"("interval":{"secs":90,"nanos":0}},"managed_network_probe_count":-1})");
}

// Gives an empty optional a default value, so that the setting has something to show. An optional
// whose type has no default constructor stays as it is. The overload below takes members that are
// not optional and leaves them alone.
template <class T>
void fill(std::optional<T>& value) {
  if constexpr (std::is_default_constructible_v<T>) {
    if (!value) value.emplace();
  }
}
template <class T>
void fill(T&) {}

TEST(SettingsOutput, LeavesOutOnlyTheseSettings) {
  settings::GlobalConfiguration config;
// The table expands to one call of fill for each SETTING, with key as the name of the member.
#define SETTING(type, key, ...) fill(config.key);
#define LAYER_ONLY(...)
#include "settings/table.inc"
  // Defaults are not enough for these three: a time must lie ahead and the list of suffixes must
  // not be empty, or they would count as left out.
  const timing::WallTime tomorrow = async::wall_now() + std::chrono::hours(24);
  config.dns_log_until = {tomorrow};
  config.qlog_log_until = {tomorrow};
  config.dns_search_suffixes = {{.suffix = "corp"}};

  std::vector<F> left_out;
  auto look_for = [&](F field) {
    // Looks at one field at a time, so an empty object means that this field adds nothing. A
    // setting shown as null counts as listed.
    if (listing(config, {field}).find("settings")->to_json() == "{}") left_out.push_back(field);
  };
#define NUMBERED(name, number) look_for(F::name);
// Only settings with further arguments reach NUMBERED and are looked up; for the others __VA_OPT__
// expands to nothing.
#define SETTING(type, key, unset, effect, ...) __VA_OPT__(NUMBERED(__VA_ARGS__))
#include "settings/table.inc"
#undef NUMBERED
  // A secret, settings of other systems, and those that others show or that only last for a while.
  EXPECT_THAT(left_out, testing::UnorderedElementsAre(
                            F::AuthClientSecret, F::ProxyPort, F::Families, F::AndroidAppDenylist,
                            F::PreLogin, F::NoAuthNoInternet, F::NoAuthNoInternetBlockRfc1918,
                            F::UnpauseTime, F::LanAccessTime, F::DynamicTimeoutOverrides));
}

}  // namespace
}  // namespace vayl_cli
