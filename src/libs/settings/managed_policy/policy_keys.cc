#include "managed_policy/policy_keys.h"

#include <utility>

#include "json/value.h"
#include "record/describe.h"
#include "settings/split_route.h"

namespace managed_policy {
namespace {

using settings::OperationMode;
using settings::SplitConfig;

std::expected<OperationMode, std::string> to_operation_mode(std::string service_mode) {
  if (service_mode == "vayl") return OperationMode::VaylWithDnsOverHttps;
  if (service_mode == "mirrow") return OperationMode::DnsOverHttps;
  if (service_mode == "proxy") return OperationMode::VaylProxy;
  if (service_mode == "postureonly") return OperationMode::PostureOnly;
  if (service_mode == "tunnelonly") return OperationMode::TunnelOnly;
  return std::unexpected("unknown service mode");
}

template <SplitConfig::Mode mode>
SplitConfig to_split_config(std::vector<json::Value> entries) {
  auto [ips, hosts] = settings::extract_split_config(entries);
  return {.mode = mode, .ips = std::move(ips), .hosts = std::move(hosts)};
}

std::expected<std::uint64_t, std::string> to_seconds(std::uint32_t minutes) {
  if (minutes == 0) return std::unexpected("auto_connect must be greater than 0");
  return std::uint64_t{minutes} * 60;
}

// Elsewhere any other word stands for WireGuard; here it is a mistake to be told.
enum class TunnelProtocol : std::uint8_t { masque, wireguard };
ENUMERATION(TunnelProtocol);
DESCRIBE_ENUMERATION(TunnelProtocol) {
  enumeration.value<TunnelProtocol::masque>("masque");
  enumeration.value<TunnelProtocol::wireguard>("wireguard");
}

settings::VaylTunnelProtocol to_tunnel_protocol(TunnelProtocol protocol) {
  return protocol == TunnelProtocol::masque ? settings::VaylTunnelProtocol::Masque
                                            : settings::VaylTunnelProtocol::Wireguard;
}

settings::PostQuantumSupport to_post_quantum(bool is_on) {
  return is_on ? settings::PostQuantumSupport::Enabled : settings::PostQuantumSupport::Disabled;
}

settings::Config to_config(std::string name) { return settings::NamedConfig{std::move(name)}; }

settings::VaylConnectorTokenParam to_connector_token(secret::Text text) {
  return settings::ConnectorTokenV0{std::move(text)};
}

settings::MasqueProtocolSettings to_masque_settings(settings::MasqueHttpVersion version) {
  return {.http_version = version};
}

settings::LocalEmergencyDisconnectConfiguration to_local_signal(bool is_enabled) {
  return {.enabled = is_enabled};
}

// Copies the entries for the reader of the emergency signal, without lists and data: none of its
// keys takes them, and they may be long.
json::Value scalars_of(const plist::Dictionary& entries) {
  plist::Dictionary scalars;
  for (const auto& [key, value] : entries) {
    bool is_list = value.as_array() || value.as_dictionary() || std::get_if<plist::Data>(&value);
    scalars.add(key, is_list ? plist::Unreadable{"a list"} : value);
  }
  return json::Value(plist::Value(std::move(scalars)).view().root());
}

class KeyReader {
 public:
  explicit KeyReader(const MdmMap& configuration) : configuration_(configuration) {}

  template <class T>
  void operator()(std::string_view name, std::optional<T>& setting) const {
    setting = configuration_.get_deserialize_warn<T>(name);
  }

  template <class T, class Parameter, class Result>
  void operator()(std::string_view name, std::optional<T>& setting,
                  Result (*convert)(Parameter)) const {
    setting = configuration_.get_deserialize_warn_map(name, convert);
  }

 private:
  const MdmMap& configuration_;
};

// The keys of a configuration, each with the setting that it sets and, where the file has another
// form of it, the conversion.
void read_keys(const MdmMap& configuration, LocalPolicySettings& policy) {
  KeyReader key(configuration);

  std::optional<std::uint16_t> proxy_port;
  key("proxy_port", proxy_port);
  key("organization", policy.organization);
  key("service_mode", policy.operation_mode, to_operation_mode);
  if (policy.operation_mode == OperationMode::VaylProxy) {
    policy.operation_mode = OperationMode::vayl_proxy(proxy_port);
  }
  key("exclude", policy.split_config, to_split_config<SplitConfig::Exclude>);
  if (!policy.split_config) {
    key("include", policy.split_config, to_split_config<SplitConfig::Include>);
  }
  key("masque_http_version", policy.masque_settings, to_masque_settings);
  key("display_name", policy.config_name, to_config);
  key("switch_locked", policy.switch_locked);
  key("auto_connect", policy.auto_connect, to_seconds);  // from minutes
  key("support_url", policy.support_url);
  key("gateway_unique_id", policy.gateway_id);
  key("onboarding", policy.onboarding);
  key("auth_client_id", policy.auth_client_id);
  key("auth_client_secret", policy.auth_client_secret);
  key("override_api_endpoint", policy.override_api_endpoint);
  key("override_vayl_endpoint", policy.override_vayl_endpoint);
  key("doh_outside_tunnel", policy.doh_outside_tunnel);
  key("override_doh_endpoint", policy.override_doh_endpoint);
  key("non_primary_dns", policy.non_primary_dns);
  key("tunnel_provider", policy.tunnel_provider);
  key("enforce_routes", policy.enforce_routes);
  key("persistent_tunnel_device", policy.persistent_tunnel_device);
  key("allow_unrestricted_lan_override", policy.allow_unrestricted_lan_override);
  key("vayl_connector_token", policy.vayl_connector_token, to_connector_token);
  key("vayl_tunnel_protocol", policy.vayl_tunnel_protocol, to_tunnel_protocol);
  key("allow_updates", policy.allow_updates);
  key("pkix_config", policy.pkix_config);
  key("environment", policy.compliance_environment);
  key("hardware_backed_registration", policy.hardware_backed_registration);
  key("firewall_scope", policy.firewall_scope);
  key("enable_post_quantum", policy.post_quantum, to_post_quantum);
  // external_emergency_signal_url, _fingerprint and _interval
  policy.external_emergency_signal_settings =
      settings::extract_external_emergency_signal_settings(scalars_of(configuration.entries()));
  key("local_emergency_signal_enabled", policy.local_emergency_signal_settings, to_local_signal);
  key("enable_pmtud", policy.enable_pmtud);
  key("multicast", policy.multicast);
  key("pmtud_search_interval_secs", policy.pmtud_search_interval_secs);
  key("tunnel_receive_buffer_bytes", policy.tunnel_receive_buffer_bytes);
  key("mdm_file_debounce_secs", policy.mdm_file_debounce_secs);
  key("mdm_file_unavailable_debounce_secs", policy.mdm_file_unavailable_debounce_secs);
  key("managed_network_probe_interval_secs", policy.managed_network_probe_interval_secs);
  key("managed_network_probe_count", policy.managed_network_probe_count);
  key("always_on_qlog_max_mb", policy.always_on_qlog_max_mb);
  key("proxy_cc_override", policy.proxy_cc_override);
  key("high_timeouts_enabled", policy.high_timeouts_enabled);
  key("allow_managed_deployments", policy.allow_managed_deployments);
}

}  // namespace

LocalPolicySettings settings_of(
    const MdmMap& configuration, const std::optional<UniversalLocalPolicySettings>& universal,
    const OrganizationWideLocalPolicySettings::ByOrganization& organization_wide) {
  LocalPolicySettings policy{.universal_local_policy_settings = universal};
  read_keys(configuration, policy);
  if (!policy.organization) return policy;
  auto own = organization_wide.find(policy.organization->name);
  if (own == organization_wide.end()) return policy;
  const auto& [environment, is_hardware_backed] = own->second;
  if (environment) policy.compliance_environment = environment;
  if (is_hardware_backed) policy.hardware_backed_registration = is_hardware_backed;
  return policy;
}

}  // namespace managed_policy
