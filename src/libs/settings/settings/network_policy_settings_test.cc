#include "settings/network_policy_settings.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "events/capture.h"
#include "record/outcome.h"
#include "settings/optional_global_configuration.h"

namespace settings {
namespace {

using record::rewritten;

NetworkPolicySettings policy(std::string_view json) {
  auto policy = record::from_json<NetworkPolicySettings>(json);
  if (!policy) ADD_FAILURE() << policy.error().to_text();
  return std::move(policy).value_or(NetworkPolicySettings());
}

// The keys that are always written stand in the order of the record; the flattened settings of the
// local network and the anycast addresses are there even when the policy does not name them.
TEST(NetworkPolicySettings, IsWrittenWithEveryKeyThatReadersExpect) {
  EXPECT_EQ(
      rewritten<NetworkPolicySettings>(R"({"unknown": [{}]})"),
      R"({"onboarding":null,"operation_mode":null,"disable_auto_fallback":null,)"
      R"("fallback_domains":null,"proxy_port":null,"exclude":null,"gateway_id":null,)"
      R"("support_url":null,"allow_mode_switch":null,"switch_locked":null,"auto_connect":null,)"
      R"("captive_portal":null,"organization":null,"allow_updates":null,"allowed_to_leave":null,)"
      R"("profile_id":null,"lan_allow_minutes":null,"lan_allow_subnet_size":24,)"
      R"("allow_unrestricted_lan_override":null,"tunnel_protocol":null,)"
      R"("register_interface_ip_with_dns":null,"always_exclude":[],"always_include":[],)"
      R"("sccm_vpn_boundary_support":null,"speed_test_settings":null,"post_quantum":null,)"
      R"("doh_outside_tunnel":null,"enable_pmtud":null,"always_on_qlog_max_mb":null,"dns":null,)"
      R"("network_health_thresholds":null,"allow_managed_deployments":null,)"
      R"("global_acceleration":null})");
}

// A text that holds one member is written back with this in it.
TEST(NetworkPolicySettings, ReadsOlderFormsAndForgivesSomeValues) {
  struct Case {
    std::string_view read, written;
  };
  for (auto [read, written] : {
           Case{R"("policy_id":"p")", R"("profile_id":"p")"},
           Case{R"("gateway_unique_id":"g")", R"("gateway_id":"g")"},
           Case{R"("organization":"Blue-Team ÄB")", R"("organization":"blue-team Äb")"},
           Case{R"("service_mode_v2":"TunnelOnly")", R"("operation_mode":"TunnelOnly")"},
           Case{R"("operation_mode":{"mode":"proxy","port":40000})",
                R"("operation_mode":{"VaylProxy":40000})"},
           Case{R"("operation_mode":{"mode":"posture_only"})", R"("operation_mode":"PostureOnly")"},
           Case{R"("operation_mode":{})", R"("operation_mode":null)"},
           Case{R"("enable_post_quantum":true)", R"("post_quantum":"enabled")"},
           Case{R"("post_quantum":false)", R"("post_quantum":"disabled")"},
           Case{R"("post_quantum":"enabled_with_downgrades")",
                R"("post_quantum":"enabled_with_downgrades")"},
           Case{R"("multicast":"sometimes","onboarding":true)", R"("onboarding":true)"},
           Case{R"("multicast":"allow")", R"("multicast":"allow")"},
           Case{R"("tunnel_receive_buffer_bytes":16777216)",
                R"("tunnel_receive_buffer_bytes":8388608)"},
           Case{R"("certificate_fingerprint":"AB","signal_url":"https://192.0.2.1/")",
                R"("signal_url":"https://192.0.2.1/","certificate_fingerprint":"ab",)"
                R"("polling_interval":null,"dns":null)"},
           // The first of the two lists counts; one that does not read is none.
           Case{R"("include":[{"host":"a.example"}],"exclude":[])",
                R"("include":[{"host":"a.example","description":null}])"},
           Case{R"("exclude":[{"port":1}])", R"("exclude":null)"},
           Case{R"("lan_allow_minutes":5,"lan_allow_minutes":6)",
                R"("profile_id":null,"allow_unrestricted_lan_override":null)"},
       }) {
    EXPECT_THAT(rewritten<NetworkPolicySettings>("{" + std::string(read) + "}"),
                testing::HasSubstr(written))
        << read;
  }
}

TEST(NetworkPolicySettings, WarnsOfASplitTunnelThatItIgnores) {
  events::Capture log("record");
  rewritten<NetworkPolicySettings>(R"({"onboarding":true})");
  EXPECT_THAT(log.lines(), testing::IsEmpty());
  rewritten<NetworkPolicySettings>(R"({"exclude":[{"host":"a.example"},{"address":"10.0.0"}]})");
  EXPECT_THAT(log.lines(), testing::ElementsAre(testing::HasSubstr(
                               "Ignoring a value that cannot be read field=split_config error=")));
}

TEST(NetworkPolicySettings, RefusesWhatItCannotUnderstand) {
  struct Case {
    std::string_view text, error;
  };
  for (auto [text, error] : {
           Case{"[]", "invalid type: sequence, expected struct NetworkPolicySettings"},
           Case{R"({"policy_id":"p","profile_id":"p"})", "duplicate field `profile_id`"},
           Case{R"({"pmtud_search_interval_secs":0})",
                "invalid value: integer `0`, expected a nonzero u64"},
           Case{R"({"post_quantum":5})",
                "data did not match any variant of untagged enum PostQuantumSupportCompatType"},
           Case{R"({"operation_mode":{"mode":"fast"}})",
                "unknown variant `mode`, expected one of `DnsOverHttps`, `DnsOverTls`, `Vayl`, "
                "`VaylWithDnsOverHttps`, `VaylWithDnsOverTls`, `VaylProxy`, `PostureOnly`, "
                "`TunnelOnly`; in the older form: unknown variant `fast`, expected one of `vayl`, "
                "`mirrow`, `proxy`, `posture_only`, `vayl_tunnel_only`"},
       }) {
    EXPECT_THAT(rewritten<NetworkPolicySettings>(text), testing::StartsWith(error)) << text;
  }
}

TEST(NetworkPolicySettings, KeepsTheTargetVersionToItself) {
  auto with_version = policy(R"({"version_config":{"target_client_version":"2.0"}})");
  ASSERT_TRUE(with_version.version_config);
  EXPECT_EQ(with_version.version_config->target_client_version, "2.0");
  EXPECT_FALSE(policy(record::to_json(with_version)).version_config);
}

// ---- As a layer ----

TEST(NetworkPolicyLayer, CarriesSettingsByTheirName) {
  OptionalGlobalConfiguration layer =
      NetworkPolicySettings{.proxy_port = 5, .vayl_tunnel_protocol = VaylTunnelProtocol::Wireguard}
          .widen({});
  EXPECT_THAT(layer.fields(),
              testing::UnorderedElementsAre(FieldName::ProxyPort, FieldName::VaylTunnelProtocol));
  EXPECT_EQ(layer.proxy_port, 5);
  EXPECT_EQ(NetworkPolicySettings{.network_health_thresholds = {{}}}.widen({}),
            OptionalGlobalConfiguration());
}

TEST(NetworkPolicyLayer, OfAnOrganisationKeepsDevicesConnectedOnAllNetworks) {
  OptionalGlobalConfiguration layer =
      NetworkPolicySettings{.organization = Organization{"corp"}}.widen({});
  EXPECT_EQ(layer.disable_for_wifi, false);
  EXPECT_EQ(layer.disable_for_ethernet, false);
  EXPECT_EQ(layer.disable_for_networks, std::set<std::string>());
  EXPECT_EQ(layer.fields().size(), 4);
}

TEST(NetworkPolicyLayer, WithATargetVersionAllowsItsInstallation) {
  NetworkPolicySettings policy{.version_config = VersionConfig{.target_client_version = "2.0"}};
  EXPECT_EQ(policy.widen({}).allow_managed_deployments, true);
  policy.allow_managed_deployments = false;
  EXPECT_EQ(policy.widen({}).allow_managed_deployments, false);
  EXPECT_EQ(NetworkPolicySettings().widen({}).allow_managed_deployments, std::nullopt);
}

}  // namespace
}  // namespace settings
