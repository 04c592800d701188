#include "managed_policy/policy_keys.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "events/capture.h"
#include "plist/plist.h"

namespace managed_policy {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// The settings of a configuration, and what reading it logged.
struct Read {
  explicit Read(std::string_view members) {
    events::Capture capture;
    auto list = plist::parse("<dict>" + std::string(members) + "</dict>");
    if (!list) ADD_FAILURE() << list.error().to_text();
    policy = settings_of(MdmMap(*list->as_dictionary()));
    log = capture.lines();
  }
  LocalPolicySettings policy;
  std::vector<std::string> log;
};

TEST(PolicyKeys, SetTheirSettings) {
  struct Case {
    std::string_view key, value, setting;
  };
  for (auto [key, value, setting] : {
           Case{"organization", "<string>ACME</string>", R"(name: "acme")"},
           Case{"service_mode", "<string>vayl</string>", "Some(VaylWithDnsOverHttps)"},
           Case{"service_mode", "<string>mirrow</string>", "Some(DnsOverHttps)"},
           Case{"service_mode", "<string>proxy</string>", "VaylProxy(None)"},
           Case{"service_mode", "<string>postureonly</string>", "Some(PostureOnly)"},
           Case{"service_mode", "<string>tunnelonly</string>", "Some(TunnelOnly)"},
           Case{"masque_http_version", "<string>h2_only</string>", "http_version: H2Only"},
           Case{"display_name", "<string></string>", R"(config_name: Some(Named("")))"},
           Case{"switch_locked", "<true/>", "switch_locked: Some(true)"},
           Case{"auto_connect", "<integer>15</integer>", "auto_connect: Some(900)"},
           Case{"support_url", "<string>mail us</string>", "support_url: Some(REDACTED)"},
           Case{"gateway_unique_id", "<string>g</string>", R"(gateway_id: Some("g"))"},
           Case{"onboarding", "<false/>", "onboarding: Some(false)"},
           Case{"auth_client_id", "<string>i</string>", R"(auth_client_id: Some("i"))"},
           Case{"auth_client_secret", "<string>s</string>", "auth_client_secret: Some(REDACTED)"},
           Case{"override_api_endpoint", "<string>::1</string>", "api_endpoint: Some(::1)"},
           Case{"override_vayl_endpoint", "<string>[::1]:5</string>", "Some([::1]:5)"},
           Case{"override_doh_endpoint", "<string>192.0.2.1</string>",
                "doh_endpoint: Some(192.0.2.1)"},
           Case{"doh_outside_tunnel", "<true/>", "doh_outside_tunnel: Some(true)"},
           Case{"non_primary_dns", "<true/>", "non_primary_dns: Some(true)"},
           Case{"tunnel_provider", "<string>network_extension</string>", "Some(NetworkExtension)"},
           Case{"enforce_routes", "<true/>", "enforce_routes: Some(true)"},
           Case{"persistent_tunnel_device", "<true/>", "persistent_tunnel_device: Some(true)"},
           Case{"allow_unrestricted_lan_override", "<true/>", "lan_override: Some(true)"},
           Case{"vayl_connector_token", "<string>t</string>", "vayl_connector_token: Some(V0("},
           Case{"vayl_tunnel_protocol", "<string>wireguard</string>", "Some(Wireguard)"},
           Case{"allow_updates", "<false/>", "allow_updates: Some(false)"},
           Case{"pkix_config",
                "<dict><key>ca_bundle</key><string>pem</string><key>sni</key><dict>"
                "<key>tunnel</key><string>t</string><key>proxy</key><string>p</string></dict></"
                "dict>",
                R"(PkixSni { tunnel: "t", proxy: "p" })"},
           Case{"environment", "<string>fedramp_high</string>", "Some(FedrampHigh)"},
           Case{"hardware_backed_registration", "<true/>", "backed_registration: Some(true)"},
           Case{"firewall_scope", "<string>default_route</string>", "DefaultRouteInterfaces"},
           Case{"enable_post_quantum", "<true/>", "post_quantum: Some(Enabled)"},
           Case{"enable_post_quantum", "<false/>", "post_quantum: Some(Disabled)"},
           Case{"local_emergency_signal_enabled", "<false/>", "{ enabled: false }"},
           Case{"enable_pmtud", "<true/>", "enable_pmtud: Some(true)"},
           Case{"multicast", "<string>allow</string>", "multicast: Some(Allow)"},
           Case{"pmtud_search_interval_secs", "<integer>7</integer>", "interval_secs: Some(7)"},
           Case{"tunnel_receive_buffer_bytes", "<integer>0</integer>", "Some(OsDefault)"},
           Case{"tunnel_receive_buffer_bytes", "<integer>10000000</integer>", "Bytes(8388608)"},
           Case{"mdm_file_debounce_secs", "<integer>7</integer>", "file_debounce_secs: Some(7)"},
           Case{"mdm_file_unavailable_debounce_secs", "<integer>7</integer>",
                "unavailable_debounce_secs: Some(7)"},
           Case{"managed_network_probe_interval_secs", "<integer>7</integer>",
                "probe_interval_secs: Some(7)"},
           Case{"managed_network_probe_count", "<integer>-1</integer>", "Some(Continuous)"},
           Case{"always_on_qlog_max_mb", "<integer>7</integer>", "qlog_max_mb: Some(7)"},
           Case{"proxy_cc_override", "<string>cubic</string>", "proxy_cc_override: Some(Cubic)"},
           Case{"high_timeouts_enabled", "<true/>", "high_timeouts_enabled: Some(true)"},
           Case{"allow_managed_deployments", "<true/>", "allow_managed_deployments: Some(true)"},
       }) {
    Read read("<key>" + std::string(key) + "</key>" + std::string(value));
    EXPECT_THAT(to_debug(read.policy), HasSubstr(setting)) << key;
    EXPECT_THAT(read.log, IsEmpty()) << key;
  }
}

// One that cannot be used leaves its setting unset, and says so.
TEST(PolicyKeys, WarnOfValuesThatCannotBeUsed) {
  struct Case {
    std::string_view key, value, warning;
  };
  for (auto [key, value, warning] : {
           Case{"switch_locked", "<string>true</string>",
                R"(Couldn't deserialize switch_locked: invalid type: string "true")"},
           Case{"service_mode", "<string>Vayl</string>",
                "Invalid value for service_mode: unknown service mode"},
           Case{"auto_connect", "<integer>0</integer>",
                "Invalid value for auto_connect: auto_connect must be greater than 0"},
           Case{"auto_connect", "<integer>-5</integer>", "Couldn't deserialize auto_connect: "},
           Case{"pmtud_search_interval_secs", "<integer>0</integer>",
                "Couldn't deserialize pmtud_search_interval_secs: "},
           Case{"managed_network_probe_count", "<integer>-2</integer>",
                "Couldn't deserialize managed_network_probe_count: "
                "-2 is not -1 (continuous) or a count"},
           Case{"vayl_tunnel_protocol", "<string>MASQUE</string>",
                "Couldn't deserialize vayl_tunnel_protocol: unknown variant `MASQUE`"},
           Case{"support_url", "<string>https://<b>a.example</b></string>",
                "Couldn't deserialize support_url: the value is a text with tags in it"},
           Case{"external_emergency_signal_fingerprint", "<string>00</string>",
                "Couldn't configure emergency disconnect: missing field `signal_url`"},
           Case{"external_emergency_signal_url", "<array/>",
                "Couldn't configure emergency disconnect: "},
       }) {
    Read read("<key>" + std::string(key) + "</key>" + std::string(value));
    EXPECT_EQ(read.policy, LocalPolicySettings()) << key;
    EXPECT_THAT(read.log, ElementsAre(HasSubstr(warning))) << key;
  }
}

TEST(PolicyKeys, ShowNoSecretThatHasTheWrongType) {
  for (std::string_view key : {"auth_client_secret", "vayl_connector_token", "pkix_config"}) {
    Read read("<key>" + std::string(key) + "</key><integer>4711</integer>");
    EXPECT_THAT(read.log, ElementsAre(HasSubstr("Couldn't deserialize")));
    EXPECT_THAT(read.log, Not(Contains(HasSubstr("4711"))));
  }
}

TEST(PolicyKeys, GiveTheProxyModeItsPort) {
  Read read(R"(<key>service_mode</key><string>proxy</string>
               <key>proxy_port</key><integer>8080</integer>)");
  EXPECT_EQ(read.policy.operation_mode, settings::OperationMode::vayl_proxy(8080));

  Read bad(R"(<key>service_mode</key><string>proxy</string>
              <key>proxy_port</key><integer>70000</integer>)");
  EXPECT_EQ(bad.policy.operation_mode, settings::OperationMode::vayl_proxy(std::nullopt));
  EXPECT_THAT(bad.log, ElementsAre(HasSubstr("Couldn't deserialize proxy_port: ")));
}

TEST(PolicyKeys, ReadTheIncludedRoutesOnlyWithoutExcludedOnes) {
  constexpr std::string_view include =
      "<key>include</key><array><dict><key>host</key><string>a.example</string></dict></array>";
  Read exclude("<key>exclude</key><array><string>bad</string></array>" + std::string(include));
  EXPECT_EQ(exclude.policy.split_config, settings::SplitConfig());
  EXPECT_EQ(exclude.log.size(), 1);

  Read broken("<key>exclude</key><string/>" + std::string(include));
  EXPECT_EQ(broken.policy.split_config,
            (settings::SplitConfig{.mode = settings::SplitConfig::Include,
                                   .hosts = {{.host = "a.example"}}}));
  EXPECT_THAT(broken.log, ElementsAre(HasSubstr("Couldn't deserialize exclude: ")));
}

TEST(PolicyKeys, ReadTheExternalEmergencySignal) {
  Read read(R"(
    <key>external_emergency_signal_url</key><string>https://192.0.2.1/signal</string>
    <key>external_emergency_signal_fingerprint</key><string>00ff</string>
    <key>external_emergency_signal_interval</key><integer>5</integer>)");
  ASSERT_TRUE(read.policy.external_emergency_signal_settings);
  EXPECT_EQ(read.policy.external_emergency_signal_settings->polling_interval,
            std::chrono::seconds(30));
}

}  // namespace
}  // namespace managed_policy
