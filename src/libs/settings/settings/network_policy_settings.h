#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <vector>

#include "record/record.h"
#include "settings/anycast.h"
#include "settings/dns.h"
#include "settings/emergency_signals.h"
#include "settings/firewall.h"
#include "settings/global_acceleration.h"
#include "settings/local_network.h"
#include "settings/network_health.h"
#include "settings/non_zero_seconds.h"
#include "settings/operation_mode.h"
#include "settings/organization.h"
#include "settings/pkix.h"
#include "settings/speed_test_settings.h"
#include "settings/split_tunnel.h"
#include "settings/timeout_override.h"
#include "settings/tunnel.h"
#include "settings/version_config.h"
#include "settings/virtual_networks.h"

namespace json {
class Value;
}

namespace settings {

struct OptionalGlobalConfiguration;

// The settings that an organisation's administrators make for a device. The device API delivers
// them as a part of the registration. Two layers of the settings hold such a record.
struct NetworkPolicySettings {
  std::optional<bool> onboarding;
  std::optional<OperationMode> operation_mode;
  std::optional<bool> disable_auto_fallback;
  std::optional<std::vector<FallbackDomain>> fallback_domains;
  std::optional<std::uint16_t> proxy_port;
  std::optional<SplitConfig> split_config;
  std::optional<std::string> gateway_id;
  std::optional<std::string> support_url;
  std::optional<bool> allow_mode_switch;
  std::optional<bool> switch_locked;
  std::optional<std::uint64_t> auto_connect;
  std::optional<std::uint64_t> captive_portal;
  std::optional<Organization> organization;
  std::optional<bool> allow_updates;
  std::optional<bool> allowed_to_leave;
  std::optional<bool> uninstall_protection;
  std::optional<bool> enable_device_credential_authentication;
  std::optional<std::string> profile_id;
  std::optional<LanAllowSettings> lan_allow_settings;
  std::optional<bool> allow_unrestricted_lan_override;
  std::optional<bool> enforce_routes;
  std::optional<bool> persistent_tunnel_device;
  std::optional<VaylTunnelProtocol> vayl_tunnel_protocol;
  std::optional<MasqueProtocolSettings> masque_settings;
  std::optional<PkixConfig> pkix_config;
  std::optional<bool> register_interface_ip_with_dns;
  std::optional<AnycastSplitIps> anycast_split_ips;
  std::optional<FirewallScope> firewall_scope;
  std::optional<bool> sccm_vpn_boundary_support;
  std::optional<SpeedTestSettings> speed_test_settings;
  std::optional<PostQuantumSupport> post_quantum;
  std::optional<bool> doh_outside_tunnel;
  std::optional<bool> enable_pmtud;
  std::optional<NonZeroSeconds> pmtud_search_interval_secs;
  std::optional<TunnelReceiveBuffer> tunnel_receive_buffer_bytes;
  std::optional<std::uint64_t> mdm_file_debounce_secs;
  std::optional<std::uint64_t> mdm_file_unavailable_debounce_secs;
  std::optional<bool> enable_doh_mss_clamp;
  std::optional<MulticastSetting> multicast;
  std::optional<std::uint32_t> always_on_qlog_max_mb;
  std::optional<ExternalEmergencyDisconnectConfiguration> external_emergency_signal_settings;
  std::optional<DnsPolicy> dns_policy;
  std::optional<NetworkHealthThresholds> network_health_thresholds;
  std::optional<TimeoutOverrides> dynamic_timeout_overrides;
  std::optional<bool> collect_device_active_state;
  std::optional<std::vector<DnsSearchSuffix>> dns_search_suffixes;
  std::optional<VersionConfig> version_config;
  std::optional<bool> allow_managed_deployments;
  std::optional<GlobalAcceleration> global_acceleration;
  std::optional<PolicyVirtualNetworks> virtual_networks;
  bool is_partial = false;  // made by readable_part(), which had to leave settings out
  RECORD(NetworkPolicySettings);

  OptionalGlobalConfiguration widen(const OptionalGlobalConfiguration& weaker) const;
};

// Reads a policy that holds values which this version does not know, as a later version may have
// brought them, and leaves those settings out. Otherwise one of them would cost the device its
// registration, and with that all protection. Fails, without a text, where something else is wrong.
std::expected<std::optional<NetworkPolicySettings>, std::string> readable_part(json::Value policy);

}  // namespace settings
