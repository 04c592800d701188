/*
 * Compares the listing for people with exact texts, checks that clients can read back the JSON
 * form, and checks that the field names match the settings table. The `listing` helper starts from
 * a default configuration, applies a change and renders it with the given sources. Sources and
 * values are independent there, so a test can set a value without a source or record a source
 * without a value.
 */
#include "settings/configuration_with_sources.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "settings/field_name.h"
#include "settings/global_configuration.h"

namespace settings {
namespace {

using testing::HasSubstr;
using testing::Not;

using Sources = std::map<FieldName, SettingsSource>;

// The listing of a configuration that `change` makes out of the one that no layer sets.
std::string listing(void (*change)(GlobalConfiguration& configuration), Sources sources = {}) {
  // Constructed directly, without the built-in defaults layer. That is why the first test sees
  // "Onboarding: false", although that layer turns it on.
  GlobalConfiguration configuration;
  // `change` is a plain function pointer, so the lambdas passed in cannot capture anything.
  change(configuration);
  return ConfigurationWithSources{std::make_shared<GlobalConfiguration>(configuration),
                                  std::move(sources)}
      .to_text();
}

TEST(SettingsListing, ShowsWhatMattersWithoutAnySource) {
  // Compares the whole text, so it also fixes the order of the lines, the spaces at their ends and
  // which settings stay silent. A new unconditional line in `to_text` has to be added here.
  EXPECT_EQ(listing([](GlobalConfiguration&) {}),
            "Merged configuration:\n"
            "(not set)\tCompliance Environment: Normal\n"
            "(derived)\tAlways On: false\n"
            "(not set)\tSwitch Locked: false\n"
            "(not set)\tMode: Vayl\n"
            "(not set)\tVAYL tunnel protocol: MASQUE\n"
            "(not set)\tTunnel Provider: Daemon\n"
            "(not set)\tEnforce Routes: false\n"
            "(not set)\tPersistent Tunnel Device: false\n"
            "(not set)\tMASQUE Protocol Settings: \n"
            "  HTTP Version: MASQUE (HTTP/3 with HTTP/2 fallback)\n"
            "(not set)\tPKIX config: not set\n"
            "(not set)\tPost-quantum support for MASQUE: Disabled\n"
            "(not set)\tDisabled for Wifi: false\n"
            "(not set)\tDisabled for Ethernet: false\n"
            "(not set)\tResolve via: dns.quorvane.example @ [192.0.2.53, 198.51.100.53, "
            "2001:db8:53::1, 2001:db8:53::2]\n"
            "(not set)\tqlog log until: FutureSystemTime(None)\n"
            "(not set)\tOnboarding: false\n"
            "(not set)\tExclude mode, with hosts/ips:\n"
            "\n"
            "(not set)\tFallback domains:\n"
            "(not set)\tDaemon Guild Auth: false\n"
            "(not set)\tDisable Auto Fallback: false\n"
            "(not set)\tAllow Updates: true\n"
            "(not set)\tAllow Managed Deployments: false\n"
            "(not set)\tVersion Config: none\n"
            "(not set)\tUninstall Protection Policy: false\n"
            "(not set)\tDevice Credential Authentication: false\n"
            "(not set)\tKnown apple connectivity check IPs: \n"
            "(not set)\tMulti User Registration: false\n"
            "(not set)\tService Recovery Task Enabled: false\n"
            "(not set)\tRegister Tunnel Interface IP: false\n"
            "(not set)\tFirewall Scope: All interfaces\n");
}

TEST(SettingsListing, ShowsWhatIsSet) {
  std::string text = listing(
      [](GlobalConfiguration& c) {
        // Seconds: 150 / 60 is 2 in whole minutes.
        c.auto_connect = 150;
        // Given out of order on purpose: the listing shows "cafe, home". The DNS suffixes further
        // down keep the order in which they were given.
        c.disable_for_networks = {"home", "cafe"};
        // `Families` has a source below and the gateway has none, so "Resolve via" is marked
        // "(user set)".
        c.families = Families::Malware;
        c.split_config = {.mode = SplitConfig::Include,
                          .ips = {{*ip::Network::from_text("10.0.0.0/8"), "office"}},
                          .hosts = {{"a.example", {}}}};
        // The first domain has a description and a server, the second neither, which covers both
        // the full and the bare form of the line.
        c.fallback_domains = {{"corp", "office", {{ip::Address(192, 0, 2, 1)}}}, {"lan", {}, {}}};
        c.apple_connectivity_check = {*ip::Network::from_text("17.0.0.0/8")};
        // 500 minutes would be 30000 seconds, yet the listing says 7200: the value is limited
        // before it is shown.
        c.lan_allow_settings.minutes = LanAllowMinutes{500};
        c.mdm_file_debounce_secs = 5;
        // The line break tries to pass off the rest as a setting of its own. The expected text has
        // a space in its place, while the tab remains.
        c.support_url = "https://a.example\n(override)\tSwitch Locked: true";
        c.version_config = VersionConfig{.target_client_version = "2.0"};
        c.dns_search_suffixes = {{"b.example", {}}, {"a.example", {}}};
        c.global_acceleration = GlobalAcceleration{.decision_reason = "near"};
        c.global_acceleration_override = GlobalAccelerationOverride::Anycast;
      },
      {{FieldName::Families, SettingsSource::UserSet},
       {FieldName::MdmFileDebounce, SettingsSource::LocalPolicy},
       {FieldName::ManagedNetworkProbeCount, SettingsSource::Override},
       {FieldName::DynamicTimeoutOverrides, SettingsSource::NetworkPolicy}});
  // Each piece may stand anywhere in the listing, but a piece of several lines also proves that
  // they follow one another. The include block, for instance, runs into the fallback domains with
  // no empty line between.
  for (std::string_view lines : {
           "(not set)\tAuto Connect: 2\n",
           "(not set)\tTrusted for: cafe, home\n",
           "(user set)\tResolve via: malware.dns.quorvane.example @ [192.0.2.54, "
           "2001:db8:54::1]\n",
           "(local policy)\tMDM file debounce: 5 seconds\n",
           "(not set)\tInclude mode, with hosts/ips:\n"
           "  10.0.0.0/8 (office)\n"
           "  a.example\n"
           "(not set)\tFallback domains:\n"
           "  corp\t(office)\t-> [192.0.2.1]\n"
           "  lan\n"
           "(not set)\tDaemon Guild Auth: false\n",
           "(not set)\tSupport URL: https://a.example (override)\tSwitch Locked: true\n",
           "(not set)\tVersion Config: target=2.0\n",
           "(not set)\tKnown apple connectivity check IPs: 17.0.0.0/8; \n",
           "(not set)\tLAN Access Settings: Allowed for 7200 seconds on a /24 subnet\n",
           "(network policy)\tDynamic Timeout Overrides: {}\n",
           "(not set)\tDNS Search Suffixes: b.example, a.example\n"
           "(not set)\tGlobal Acceleration:\n"
           "  Manual override: Some(Anycast)\n"
           "  Decision in region: false\n"
           "  Decision reason: near\n"
           "  Allow manual override: false\n",
       }) {
    EXPECT_THAT(text, HasSubstr(lines));
  }
  // Recorded but not set.
  EXPECT_THAT(text, Not(HasSubstr("Managed network probe count")));
}

TEST(SettingsListing, TellsWhoAskedForAnEmergencyDisconnect) {
  // `emplace` creates a request whose `disconnect` is off, so the line must be missing even though
  // the optional is set.
  EXPECT_THAT(listing([](GlobalConfiguration& c) { c.emergency_disconnect.emplace(); }),
              Not(HasSubstr("Emergency")));
  // No active sources are given, so the effective one appears in both places. The timestamp is
  // left at its initial value, which prints as the start of 1970.
  EXPECT_THAT(listing([](GlobalConfiguration& c) {
                c.emergency_disconnect = EmergencyDisconnect{
                    .disconnect = true, .source = EmergencyDisconnectSource::External};
              }),
              HasSubstr("(not set)\tEmergency disconnect: true (sources: external, effective: "
                        "external, issued @ 1970-01-01T00:00:00Z)\n"));
}

TEST(ConfigurationWithSources, IsReadBackByClients) {
  // The sources are given in the opposite order to the one expected in the JSON: the map sorts
  // them by field. An explicit `NotSet` is written out like any other source.
  ConfigurationWithSources written{std::make_shared<GlobalConfiguration>(),
                                   {{FieldName::UninstallProtection, SettingsSource::NotSet},
                                    {FieldName::AlwaysOn, SettingsSource::RegistrationDefaults}}};
  std::string json = record::to_json(written);
  EXPECT_THAT(json, testing::StartsWith(R"({"config":{"always_on":false,)"));
  EXPECT_THAT(json, testing::EndsWith(R"(,"sources":{"AlwaysOn":"registration_defaults",)"
                                      R"("UninstallProtection":"not_set"}})"));
  auto read = record::from_json<ConfigurationWithSources>(json);
  ASSERT_TRUE(read);
  EXPECT_EQ(*read, written);

  // The text ends in two braces, one for `sources` and one for the record. Two characters before
  // the end is thus still inside `sources`, after its last entry.
  json.insert(json.size() - 2, R"(,"VaylConnectorToken":"default")");
  // One unknown field name fails the whole record; it is not skipped as an unknown key of a
  // configuration identifier would be.
  EXPECT_THAT(record::from_json<ConfigurationWithSources>(json).error().message,
              testing::StartsWith("unknown variant `VaylConnectorToken`, expected one of"));
}

TEST(FieldName, HasANumberForEachName) {
  // Each table entry with arguments after `effect` expands to "+1" and the others to nothing, so
  // the included table becomes a sum of the settings that need a name.
  constexpr int count = 0
#define SETTING(type, key, unset, effect, ...) __VA_OPT__(+1)
#include "settings/table.inc"
      ;
  // A set, so two numbers sharing one name would leave it smaller than `count`.
  std::set<std::string_view> names;
  // Requires the numbers to run from 0 without gaps.
  for (int number = 0; number < count; ++number) {
    names.insert(
        record::text_of(static_cast<FieldName>(number)));  // ends the test if there is none
  }
  EXPECT_EQ(names.size(), count);
}

}  // namespace
}  // namespace settings
