#include "settings/network_policy_settings.h"

#include "events/log.h"
#include "json/value.h"
#include "record/describe.h"
#include "record/unreadable.h"
#include "settings/service_mode.h"
#include "settings/split_route.h"
#include "settings/widened.h"

namespace settings {
namespace {

// Older policies only switch post-quantum key agreement on or off.
struct Switch {
  bool is_on = false;
};
struct Support {
  PostQuantumSupport support = PostQuantumSupport::Disabled;
};
struct PostQuantumSupportCompatType : std::variant<Switch, Support> {
  using variant::variant;
  UNION(PostQuantumSupportCompatType);
};

DESCRIBE_UNION(PostQuantumSupportCompatType) {
  choice.untagged(&Switch::is_on);
  choice.untagged(&Support::support);
}

PostQuantumSupportCompatType to_compatible(const PostQuantumSupport& support) {
  return Support{support};
}

PostQuantumSupport from_compatible(PostQuantumSupportCompatType form) {
  if (const auto* support = std::get_if<Support>(&form)) return support->support;
  return std::get<Switch>(form).is_on ? PostQuantumSupport::Enabled : PostQuantumSupport::Disabled;
}

}  // namespace

DESCRIBE_RECORD(NetworkPolicySettings) {
  record.field("onboarding", onboarding);
  record.field("operation_mode", operation_mode).or_from(to_operation_mode).also("service_mode_v2");
  record.field("disable_auto_fallback", disable_auto_fallback);
  record.field("fallback_domains", fallback_domains);
  record.field("proxy_port", proxy_port);
  record.field("split_config", split_config)
      .as(to_policy_form, from_policy_form)
      .flattened()
      .lenient();
  record.field("gateway_id", gateway_id).also("gateway_unique_id");
  record.field("support_url", support_url).secret();  // it may hold a password
  record.field("allow_mode_switch", allow_mode_switch);
  record.field("switch_locked", switch_locked);
  record.field("auto_connect", auto_connect);
  record.field("captive_portal", captive_portal);
  record.field("organization", organization);
  record.field("allow_updates", allow_updates);
  record.field("allowed_to_leave", allowed_to_leave);
  record.field("uninstall_protection", uninstall_protection).omit_unset();
  record.field("enable_device_credential_authentication", enable_device_credential_authentication)
      .omit_unset();
  record.field("profile_id", profile_id).also("policy_id");
  record.field("lan_allow_settings", lan_allow_settings).flattened();
  record.field("allow_unrestricted_lan_override", allow_unrestricted_lan_override);
  record.field("enforce_routes", enforce_routes).omit_unset();
  record.field("persistent_tunnel_device", persistent_tunnel_device).omit_unset();
  record.field("vayl_tunnel_protocol", vayl_tunnel_protocol).key("tunnel_protocol");
  record.field("masque_settings", masque_settings).omit_unset();
  record.field("pkix_config", pkix_config).omit_unset();
  record.field("register_interface_ip_with_dns", register_interface_ip_with_dns);
  record.field("anycast_split_ips", anycast_split_ips).flattened();
  record.field("firewall_scope", firewall_scope).omit_unset();
  record.field("sccm_vpn_boundary_support", sccm_vpn_boundary_support);
  record.field("speed_test_settings", speed_test_settings);
  record.field("post_quantum", post_quantum)
      .as(to_compatible, from_compatible)
      .also("enable_post_quantum");
  record.field("doh_outside_tunnel", doh_outside_tunnel);
  record.field("enable_pmtud", enable_pmtud);
  record.field("pmtud_search_interval_secs", pmtud_search_interval_secs).omit_unset();
  record.field("tunnel_receive_buffer_bytes", tunnel_receive_buffer_bytes).omit_unset();
  record.field("mdm_file_debounce_secs", mdm_file_debounce_secs).omit_unset();
  record.field("mdm_file_unavailable_debounce_secs", mdm_file_unavailable_debounce_secs)
      .omit_unset();
  record.field("enable_doh_mss_clamp", enable_doh_mss_clamp).omit_unset();
  record.field("multicast", multicast).lenient().omit_unset();
  record.field("always_on_qlog_max_mb", always_on_qlog_max_mb);
  record.field("external_emergency_signal_settings", external_emergency_signal_settings)
      .flattened();
  record.field("dns_policy", dns_policy).key("dns");
  record.field("network_health_thresholds", network_health_thresholds);
  record.field("dynamic_timeout_overrides", dynamic_timeout_overrides).omit_unset();
  record.field("collect_device_active_state", collect_device_active_state).omit_unset();
  record.field("dns_search_suffixes", dns_search_suffixes).omit_unset();
  record.field("version_config", version_config).never_written();
  record.field("allow_managed_deployments", allow_managed_deployments);
  record.field("global_acceleration", global_acceleration);
  record.field("virtual_networks", virtual_networks).omit_unset();
  record.field("is_partial", is_partial).without_key().not_compared();
}

std::expected<std::optional<NetworkPolicySettings>, std::string> readable_part(json::Value policy) {
  json::Object* members = policy.as_object();
  const auto left_out = members ? record::drop_unreadable<NetworkPolicySettings>(*members)
                                : std::vector<std::string>();
  auto known = record::from_value<NetworkPolicySettings>(policy);
  if (!known || left_out.empty()) return std::unexpected("");
  LOG_WARN("Leaving out settings of the policy whose values cannot be read").with("keys", left_out);
  known->is_partial = true;
  return *std::move(known);
}

OptionalGlobalConfiguration NetworkPolicySettings::widen(const OptionalGlobalConfiguration&) const {
  OptionalGlobalConfiguration layer = widened(*this);
  layer.network_health_thresholds.reset();
  // An organisation that wants a version wants it installed, unless it says otherwise.
  if (version_config && !allow_managed_deployments) layer.allow_managed_deployments = true;
  if (organization) {
    layer.disable_for_wifi = false;
    layer.disable_for_ethernet = false;
    layer.disable_for_networks.emplace();
  }
  return layer;
}

}  // namespace settings
