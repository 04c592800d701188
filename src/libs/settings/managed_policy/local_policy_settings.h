/*
 * Holds what one configuration of a managed policy file can set, and offers it as a layer of the
 * global configuration. An empty optional means that the configuration says nothing of the
 * setting, which differs from a value of false or zero. The parser in policy_file.cc relies on
 * this: it compares a policy with a default one to find out whether a file set anything at all.
 * Once filled, a policy is passed through widen() to take effect as settings.
 */
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "error/error.h"
#include "ip/socket_address.h"
#include "record/record.h"
#include "secret/secret.h"
#include "settings/compliance_environment.h"
#include "settings/config.h"
#include "settings/connector_token.h"
#include "settings/dns.h"
#include "settings/emergency_signals.h"
#include "settings/firewall.h"
#include "settings/managed_network.h"
#include "settings/non_zero_seconds.h"
#include "settings/operation_mode.h"
#include "settings/organization.h"
#include "settings/pkix.h"
#include "settings/split_tunnel.h"
#include "settings/tunnel.h"

namespace settings {
// A forward declaration is enough for the signature of widen(). Code that calls it needs the full
// type from settings/optional_global_configuration.h, as the test includes.
struct OptionalGlobalConfiguration;
}

namespace managed_policy {

// Settings that a file with several configurations makes for all of them.
struct UniversalLocalPolicySettings {
  // A plain bool cannot stay silent: once this struct is present, widen() sets the setting, to
  // false by default.
  bool multi_user_registration = false;
  // Optional, unlike its neighbours, so that widen() can leave the setting unset.
  std::optional<bool> service_recovery_task_enabled;
  bool pre_login_enabled = false;
  bool no_auth_no_internet = false;
  bool no_auth_no_internet_block_rfc_1918 = false;
  RECORD(UniversalLocalPolicySettings);
};

// One configuration of the managed policy file, and what the layer of the local policy holds.
// Without a managed policy, nothing is set. Most members are settings of the same name.
struct LocalPolicySettings {
  // A file with a "configs" list gives its configurations a default struct here, even if it says
  // nothing of these settings. For a plain list or a single configuration the parser passes none.
  std::optional<UniversalLocalPolicySettings> universal_local_policy_settings;
  // Tells the configurations of a file apart. Entries of a list without a name are dropped, and
  // the configuration of a file that holds just one is named SingleConfig, whatever its
  // display_name.
  std::optional<settings::Config> config_name;
  std::optional<bool> onboarding;
  std::optional<settings::OperationMode> operation_mode;
  std::optional<std::string> gateway_id;
  std::optional<std::string> support_url;
  std::optional<bool> switch_locked;
  std::optional<std::uint64_t> auto_connect;  // seconds
  // Comes out in lower case, so "Corp" in the file is "corp" here. Its presence makes widen() add
  // four more settings, and puts a named configuration among those that users can choose from.
  std::optional<settings::Organization> organization;
  std::optional<std::string> auth_client_id;
  std::optional<secret::Text> auth_client_secret;
  std::optional<settings::SplitConfig> split_config;
  std::optional<std::vector<settings::FallbackDomain>> fallback_domains;  // no key sets it
  std::optional<ip::Address> override_api_endpoint;
  std::optional<ip::Address> override_doh_endpoint;
  std::optional<ip::SocketAddress> override_vayl_endpoint;
  std::optional<bool> non_primary_dns;
  std::optional<settings::TunnelProvider> tunnel_provider;
  std::optional<bool> enforce_routes;
  std::optional<bool> persistent_tunnel_device;
  std::optional<settings::VaylConnectorTokenParam> vayl_connector_token;
  std::optional<bool> allow_unrestricted_lan_override;
  std::optional<settings::VaylTunnelProtocol> vayl_tunnel_protocol;
  std::optional<bool> allow_updates;
  std::optional<bool> doh_outside_tunnel;
  std::optional<settings::MasqueProtocolSettings> masque_settings;
  std::optional<settings::PkixConfig> pkix_config;
  // An entry for the organisation under organization_configs goes before the configuration's own
  // value: with normal here and fedramp_high there, the result is FedrampHigh.
  std::optional<settings::ComplianceEnvironment> compliance_environment;
  std::optional<bool> hardware_backed_registration;
  std::optional<settings::FirewallScope> firewall_scope;
  std::optional<settings::PostQuantumSupport> post_quantum;
  std::optional<settings::ExternalEmergencyDisconnectConfiguration>
      external_emergency_signal_settings;
  std::optional<settings::LocalEmergencyDisconnectConfiguration> local_emergency_signal_settings;
  std::optional<bool> enable_pmtud;
  std::optional<settings::MulticastSetting> multicast;
  std::optional<settings::NonZeroSeconds> pmtud_search_interval_secs;
  std::optional<settings::TunnelReceiveBuffer> tunnel_receive_buffer_bytes;
  std::optional<std::uint64_t> mdm_file_debounce_secs;
  std::optional<std::uint64_t> mdm_file_unavailable_debounce_secs;
  std::optional<std::uint64_t> managed_network_probe_interval_secs;
  std::optional<settings::ManagedNetworkProbeCount> managed_network_probe_count;
  std::optional<std::uint32_t> always_on_qlog_max_mb;
  std::optional<settings::SupportedCongestionControl> proxy_cc_override;
  std::optional<bool> high_timeouts_enabled;
  std::optional<bool> allow_managed_deployments;
  RECORD(LocalPolicySettings);  // only printed and compared

  // Builds the layer from this policy alone; the weaker configuration has no influence on the
  // result.
  settings::OptionalGlobalConfiguration widen(
      const settings::OptionalGlobalConfiguration& weaker) const;
};

}  // namespace managed_policy
