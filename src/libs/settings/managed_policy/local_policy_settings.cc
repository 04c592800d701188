/*
 * Lists the members of the two policy structs for the record library, which prints and compares
 * them, and turns one configuration into a layer of the global configuration. The layer is built
 * in three steps: settings are carried over by name, then the nested settings for all
 * configurations are lifted to the top level, then an organisation adds the values that keep its
 * devices connected and enrolled. The two conditional steps come last because they write into the
 * layer that the first one returns.
 */
#include "managed_policy/local_policy_settings.h"

#include "record/describe.h"
#include "settings/widened.h"

namespace managed_policy {

DESCRIBE_RECORD(UniversalLocalPolicySettings) {
  record.field("multi_user_registration", multi_user_registration);
  record.field("service_recovery_task_enabled", service_recovery_task_enabled);
  record.field("pre_login_enabled", pre_login_enabled);
  record.field("no_auth_no_internet", no_auth_no_internet);
  record.field("no_auth_no_internet_block_rfc_1918", no_auth_no_internet_block_rfc_1918);
}

// The names are spelled out by hand, so a new member of the struct needs a line here too. The
// strings are what the debug text shows, as in "auth_client_secret: Some(REDACTED)".
DESCRIBE_RECORD(LocalPolicySettings) {
  record.field("universal_local_policy_settings", universal_local_policy_settings);
  record.field("config_name", config_name);
  record.field("onboarding", onboarding);
  record.field("operation_mode", operation_mode);
  record.field("gateway_id", gateway_id);
  record.field("support_url", support_url).secret();  // it may hold a password
  record.field("switch_locked", switch_locked);
  record.field("auto_connect", auto_connect);
  record.field("organization", organization);
  record.field("auth_client_id", auth_client_id);
  // Needs no secret() mark, unlike support_url: its type is secret::Text, which prints as REDACTED
  // by itself.
  record.field("auth_client_secret", auth_client_secret);
  record.field("split_config", split_config);
  record.field("fallback_domains", fallback_domains);
  record.field("override_api_endpoint", override_api_endpoint);
  record.field("override_doh_endpoint", override_doh_endpoint);
  record.field("override_vayl_endpoint", override_vayl_endpoint);
  record.field("non_primary_dns", non_primary_dns);
  record.field("tunnel_provider", tunnel_provider);
  record.field("enforce_routes", enforce_routes);
  record.field("persistent_tunnel_device", persistent_tunnel_device);
  record.field("vayl_connector_token", vayl_connector_token);
  record.field("allow_unrestricted_lan_override", allow_unrestricted_lan_override);
  record.field("vayl_tunnel_protocol", vayl_tunnel_protocol);
  record.field("allow_updates", allow_updates);
  record.field("doh_outside_tunnel", doh_outside_tunnel);
  record.field("masque_settings", masque_settings);
  record.field("pkix_config", pkix_config);
  record.field("compliance_environment", compliance_environment);
  record.field("hardware_backed_registration", hardware_backed_registration);
  record.field("firewall_scope", firewall_scope);
  record.field("post_quantum", post_quantum);
  record.field("external_emergency_signal_settings", external_emergency_signal_settings);
  record.field("local_emergency_signal_settings", local_emergency_signal_settings);
  record.field("enable_pmtud", enable_pmtud);
  record.field("multicast", multicast);
  record.field("pmtud_search_interval_secs", pmtud_search_interval_secs);
  record.field("tunnel_receive_buffer_bytes", tunnel_receive_buffer_bytes);
  record.field("mdm_file_debounce_secs", mdm_file_debounce_secs);
  record.field("mdm_file_unavailable_debounce_secs", mdm_file_unavailable_debounce_secs);
  record.field("managed_network_probe_interval_secs", managed_network_probe_interval_secs);
  record.field("managed_network_probe_count", managed_network_probe_count);
  record.field("always_on_qlog_max_mb", always_on_qlog_max_mb);
  record.field("proxy_cc_override", proxy_cc_override);
  record.field("high_timeouts_enabled", high_timeouts_enabled);
  record.field("allow_managed_deployments", allow_managed_deployments);
}

settings::OptionalGlobalConfiguration LocalPolicySettings::widen(
    const settings::OptionalGlobalConfiguration&) const {
  // A member that is not set leaves its setting unset: a policy with just auto_connect = 900 and
  // multicast gives a layer of exactly these two fields.
  settings::OptionalGlobalConfiguration layer = settings::widened(*this);
  // Tests that the optional holds a value, not what its members say. The plain bools then become
  // set even when they are false, so a struct with just pre_login_enabled = true sets four fields.
  // service_recovery_task_enabled stays unset unless it was given.
  if (const auto& universal = universal_local_policy_settings) {
    layer.multi_user_registration = universal->multi_user_registration;
    layer.service_recovery_task_enabled = universal->service_recovery_task_enabled;
    layer.pre_login_enabled = universal->pre_login_enabled;
    layer.no_auth_no_internet = universal->no_auth_no_internet;
    layer.no_auth_no_internet_block_rfc_1918 = universal->no_auth_no_internet_block_rfc_1918;
  }
  // The presence of an organisation decides, not its name. The policy has no members for these
  // four settings, so they can come from nowhere else in this function.
  if (organization) {
    layer.disable_for_wifi = false;
    layer.disable_for_ethernet = false;
    // Makes a set that is present but empty. Without this the optional would stay unset, and the
    // layer would say nothing of the setting.
    layer.disable_for_networks.emplace();
    layer.allowed_to_leave = false;
  }
  return layer;
}

}  // namespace managed_policy
