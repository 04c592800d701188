#include "settings/global_configuration.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "async/testing.h"
#include "async/time.h"
#include "settings/optional_global_configuration.h"

namespace settings {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::Not;

TEST(GlobalConfiguration, TakesItsOwnValuesForWhatNoLayerSets) {
  // As clients read it: all keys in their order, and no `pkix_config`.
  EXPECT_EQ(record::to_json(GlobalConfiguration::from({})),
            R"({"always_on":false,"switch_locked":false,"auto_connect":null,)"
            R"("operation_mode":"Vayl","disable_for_wifi":false,"disable_for_ethernet":false,)"
            R"("disable_for_networks":[],"families":null,"gateway_id":null,)"
            R"("dns_log_until":null,"onboarding":false,"split_config":{"excluded_ips":[],)"
            R"("excluded_hosts":[]},"android_app_denylist":[],"fallback_domains":[],)"
            R"("disable_auto_fallback":false,"captive_portal":null,"support_url":null,)"
            R"("organization":null,"config_name":null,"auth_client_id":null,)"
            R"("auth_client_secret":null,"allow_mode_switch":null,"unpause_time":{"secs":0,)"
            R"("nanos":0},"apple_connectivity_check":[],"allow_updates":true,)"
            R"("allowed_to_leave":null,"uninstall_protection":false,)"
            R"("enable_device_credential_authentication":false,"profile_id":null,)"
            R"("disable_connectivity_checks":null,"doh_outside_tunnel":null,)"
            R"("override_vayl_endpoint":null,"override_doh_endpoint":null,)"
            R"("override_api_endpoint":null,"override_tunnel_mtu":null,)"
            R"("non_primary_dns":null,"tunnel_provider":null,"enforce_routes":false,)"
            R"("persistent_tunnel_device":null,"vayl_connector_token":null,)"
            R"("lan_allow_minutes":null,"lan_allow_subnet_size":24,)"
            R"("allow_unrestricted_lan_override":false,"vayl_tunnel_protocol":"masque",)"
            R"("qlog_log_until":null,"always_on_qlog_max_mb":0,)"
            R"("multi_user_registration":false,"service_recovery_task_enabled":false,)"
            R"("hardware_backed_registration":false,"pre_login_enabled":false,)"
            R"("no_auth_no_internet":false,"no_auth_no_internet_block_rfc_1918":false,)"
            R"("masque_settings":{"masque_http_version":"h3_with_h2_fallback"},)"
            R"("emergency_disconnect":null,"register_interface_ip_with_dns":false,)"
            R"("anycast_split_ips":{"always_exclude":[],"always_include":[]},)"
            R"("compliance_environment":"normal","firewall_scope":"all",)"
            R"("sccm_vpn_boundary_support":false,"post_quantum":"disabled",)"
            R"("speed_test_settings":{"include_servers":{"throughput_base_url":"",)"
            R"("turn_server_host_with_port":"","turn_cred_request_url":null},)"
            R"("include_ips":[],"exclude_servers":{"throughput_base_url":"",)"
            R"("turn_server_host_with_port":"","turn_cred_request_url":null},)"
            R"("exclude_ips":[]},"external_emergency_signal_settings":null,)"
            R"("local_emergency_signal_settings":null,"enable_pmtud":false,)"
            R"("pmtud_search_interval_secs":null,"tunnel_receive_buffer_bytes":null,)"
            R"("mdm_file_debounce_secs":null,"mdm_file_unavailable_debounce_secs":null,)"
            R"("managed_network_probe_interval_secs":null,"managed_network_probe_count":null,)"
            R"("enable_doh_mss_clamp":true,"multicast":"drop","dns":{"doh_ips":["192.0.2.53",)"
            R"("198.51.100.53","2001:db8:53::1","2001:db8:53::2"]},)"
            R"("network_health_thresholds":{"loss_rate":0.05,"latency_ms":250},)"
            R"("dynamic_timeout_overrides":{},"collect_device_active_state":false,)"
            R"("proxy_cc_override":null,"high_timeouts_enabled":false,)"
            R"("dns_search_suffixes":[],"version_config":null,)"
            R"("allow_managed_deployments":false,"global_acceleration":null,)"
            R"("global_acceleration_override":null})");
}

// ---- Settings that depend on others ----

TEST(GlobalConfiguration, AlwaysHasAPortInProxyMode) {
  auto mode = [](OperationMode mode, std::optional<std::uint16_t> proxy_port) {
    OptionalGlobalConfiguration layers;
    layers.operation_mode = mode;
    layers.proxy_port = proxy_port;
    return GlobalConfiguration::from(layers).operation_mode;
  };
  EXPECT_EQ(mode(OperationMode::vayl_proxy({}), 40000), OperationMode::vayl_proxy(40000));
  EXPECT_EQ(mode(OperationMode::vayl_proxy({}), {}), OperationMode::vayl_proxy(0));
  EXPECT_EQ(mode(OperationMode::vayl_proxy(8080), 40000), OperationMode::vayl_proxy(8080));
  EXPECT_EQ(mode(OperationMode::PostureOnly, 40000), OperationMode(OperationMode::PostureOnly));
}

TEST(GlobalConfiguration, LetsSomeSettingsDecideOthers) {
  OptionalGlobalConfiguration layers;
  layers.allow_updates = true;
  layers.disable_auto_fallback = false;
  layers.android_app_denylist = {{"app"}};
  layers.service_recovery_task_enabled = true;

  layers.allow_managed_deployments = false;
  layers.non_primary_dns = false;
  auto configuration = GlobalConfiguration::from(layers);
  EXPECT_TRUE(configuration.allow_updates);
  EXPECT_FALSE(configuration.disable_auto_fallback);
  EXPECT_EQ(configuration.android_app_denylist, std::vector<std::string>{"app"});
  EXPECT_FALSE(configuration.service_recovery_task_enabled);

  layers.allow_managed_deployments = true;
  layers.non_primary_dns = true;
  layers.organization = Organization{"corp"};
  configuration = GlobalConfiguration::from(layers);
  EXPECT_FALSE(configuration.allow_updates);
  EXPECT_TRUE(configuration.disable_auto_fallback);
  EXPECT_TRUE(configuration.android_app_denylist.empty());
}

// ---- As clients read it ----

TEST(GlobalConfiguration, IsWrittenWithoutItsSecrets) {
  GlobalConfiguration configuration;
  configuration.auth_client_secret = secret::Text("s3cret");
  configuration.vayl_connector_token = ConnectorTokenV1{
      secret::Text("t0ken"), {.account_tag = "account", .tunnel_secret = secret::Text("s3cret")}};
  configuration.external_emergency_signal_settings = {
      .signal_url = url::IpUrl::from_text("https://ada:s3cret@192.0.2.1/?key=t0ken").value()};
  std::string json = record::to_json(configuration);
  EXPECT_THAT(json, HasSubstr(R"("signal_url":"https://ada:REDACTED@192.0.2.1/)"));
  EXPECT_THAT(json, HasSubstr(R"("auth_client_secret":"REDACTED")"));
  EXPECT_THAT(json, HasSubstr(R"({"V1":["REDACTED",{"a":"account","t":"","s":"REDACTED"}]})"));
  for (const std::string& text : {json, record::to_debug(configuration)}) {
    EXPECT_THAT(text, Not(HasSubstr("s3cret")));
    EXPECT_THAT(text, Not(HasSubstr("t0ken")));
  }
}

ASYNC_TEST(GlobalConfiguration, IsReadBackByClients) {
  GlobalConfiguration written;
  written.gateway_id = "gateway";
  written.lan_allow_settings = {.minutes = LanAllowMinutes{5}, .subnet_size = {16}};
  written.pkix_config = PkixConfig{.ca_bundle = CaBundle("pem")};
  written.dns_policy.doh_ips.resize(1);
  written.unpause_time = EndTime::after(90s);
  written.dns_log_until = {async::wall_now() - 1h};
  auto read = record::from_json<GlobalConfiguration>(record::to_json(written));
  CO_ASSERT(read);
  EXPECT_EQ(*read, written);

  // The user's access to the local network is nobody else's business.
  written.lan_access_time = EndTime::indefinitely();
  read = record::from_json<GlobalConfiguration>(record::to_json(written));
  EXPECT_TRUE(read->lan_access_time.is_none());
  EXPECT_NE(*read, written);
}

}  // namespace
}  // namespace settings
