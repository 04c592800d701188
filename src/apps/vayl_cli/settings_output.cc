/*
 * Turns a configuration and the sources of its settings into the output of a command: text that
 * the configuration writes itself, and JSON with a name of its own for each value. One Listing
 * passes through the add_ functions, which convert the values and hand them over with the field
 * they belong to. The Listing drops a value whose field has no source, so these functions need not
 * check that. Absent optionals are dropped too, unless they were made into JSON beforehand. At the
 * end finish() builds both JSON objects from the same entries and uses up the Listing.
 */
#include "vayl_cli/settings_output.h"

#include <algorithm>

#include "settings/field_name.h"
#include "settings/global_configuration.h"
#include "settings/queries.h"
#include "text/hex.h"
#include "timing/date_time.h"

namespace vayl_cli {
namespace {

using json::Object;
using json::Value;
using F = settings::FieldName;
using Configuration = settings::GlobalConfiguration;

// The sources are written in the order in which they are added here, the settings in that of their
// fields.
class Listing {
 public:
  explicit Listing(const settings::Sources& sources) : sources_(sources) {}

  template <class T>
  void add(F field, std::string_view name, const T& value) {
    // This check admits an entry to both objects at once, so a name in one is also in the other.
    // The value is converted only if it is kept.
    if (sources_.contains(field)) entries_.push_back({field, false, name, json_of(value)});
  }
  // Chosen over the overload above for optionals, of which an empty one adds nothing. A caller
  // that wants null instead passes json_of(optional): that is a Value, takes the first overload
  // and stays. Wrapping or unwrapping an argument below therefore changes what scripts see.
  template <class T>
  void add(F field, std::string_view name, const std::optional<T>& value) {
    if (value) add(field, name, *value);
  }
  // Among the settings it stands after the others of its field.
  void add_last(F field, std::string_view name, Value value) {
    if (sources_.contains(field)) entries_.push_back({field, true, name, std::move(value)});
  }

  // Callable only on an rvalue, because it moves the values out of the entries and leaves the
  // Listing of no further use.
  Object finish() && {
    Object sources, values;
    // Must run before the sort, while the entries still stand in the order of the calls. The
    // lookup with at() finds its field, since nothing is added without a source.
    for (const Entry& entry : entries_) sources[entry.name] = json_of(sources_.at(entry.field));
    // Sorts by field, then puts entries of add_last behind the others of that field; being stable,
    // it keeps the order of the calls among equals. The split tunnel is added as mode, ips (last),
    // hosts and comes out as mode, hosts, ips.
    std::ranges::stable_sort(entries_, {},
                             [](const Entry& e) { return std::pair(e.field, e.last); });
    for (Entry& entry : entries_) values[entry.name] = std::move(entry.value);
    return {{"settings", std::move(values)}, {"sources", std::move(sources)}};
  }

 private:
  struct Entry {
    F field;
    bool last;
    // A view and not a copy: the names passed below are string literals, which outlive the
    // Listing.
    std::string_view name;
    Value value;
  };

  // A reference, so the sources must live until finish() has run. In settings_output they belong
  // to its argument.
  const settings::Sources& sources_;
  std::vector<Entry> entries_;
};

// ---- Values ----

std::string_view word_for(settings::OperationMode mode) {
  using Mode = settings::OperationMode;
  switch (mode.kind()) {
    case Mode::DnsOverHttps:
      return "doh";
    case Mode::DnsOverTls:
      return "dot";
    case Mode::Vayl:
      return "vayl";
    case Mode::VaylWithDnsOverHttps:
      return "vayl+doh";
    case Mode::VaylWithDnsOverTls:
      return "vayl+dot";
    case Mode::VaylProxy:
      return "proxy";
    case Mode::PostureOnly:
      return "posture_only";
    case Mode::TunnelOnly:
      return "tunnel_only";
  }
  // Reaching this is undefined behaviour, so a new kind of mode needs a case above.
  std::unreachable();
}

// Empty once the time no longer lies ahead, which makes add leave the setting out. The tests show
// it with a time long past, which is not listed.
std::optional<timing::DateTime> end_of(const settings::FutureSystemTime& time) {
  return time.end_time();
}

// For records whose form on the socket serves scripts as it is.
template <class T>
std::optional<Value> wire_form_if_set(const std::optional<T>& record) {
  // Keeps absence as an empty optional and leaves its form to the caller: emergency_disconnect
  // wraps it in json_of and shows null, local_emergency_signal_config does not and is left out.
  return record.transform(wire_form<T>);
}

// Absent parts become an empty text and an empty array, so that scripts find the same types in
// each entry: the suffix corp alone gives {"domain":"corp","description":"","dns_servers":[]}.
Value fallback_domain(const settings::FallbackDomain& domain) {
  return Object{{"domain", domain.suffix},
                {"description", domain.description.value_or("")},
                {"dns_servers", domain.dns_server ? json_of(*domain.dns_server) : json::Array()}};
}

Value search_suffix(const settings::DnsSearchSuffix& entry) {
  return Object{{"suffix", entry.suffix}, {"description", json_of(entry.description)}};
}

// Shows a hash of the CA bundle in place of the bundle itself.
Value pkix(const settings::PkixConfig& config) {
  return Object{{"ca_bundle_sha256", config.ca_bundle_hash()}, {"sni", wire_form(config.sni)}};
}

Value speed_test(const settings::SpeedTestSettings& test) {
  auto servers = [](const settings::SpeedTestServersSettings& of) {
    return Object{{"throughput_base_url", of.throughput_base_url},
                  {"turn_server_host_with_port", of.turn_server_host_with_port},
                  {"turn_cred_request_url", json_of(of.turn_cred_request_url)}};
  };
  return Object{{"include_servers", servers(test.include_servers)},
                {"include_ips", json_of(test.include_ips)},
                {"exclude_servers", servers(test.exclude_servers)},
                {"exclude_ips", json_of(test.exclude_ips)}};
}

// The fingerprint is written as hex digits, so the byte 0xab becomes "ab". An interval of 90
// seconds becomes {"secs":90,"nanos":0}, where nanos is constant; without an interval the value is
// null.
Value external_signal(const settings::ExternalEmergencyDisconnectConfiguration& signal) {
  const auto& interval = signal.polling_interval;
  return Object{
      {"url", json_of(signal.signal_url)},
      {"fingerprint", text::to_hex(signal.certificate_fingerprint)},
      {"interval", interval ? Object{{"secs", interval->count()}, {"nanos", 0}} : Value()}};
}

Value version(const settings::VersionConfig& config) {
  return Object{{"target_client_version", config.target_client_version},
                {"public_key", json_of(config.public_key)}};
}

Value acceleration(const settings::GlobalAcceleration& decision) {
  return Object{{"decision_in_region", decision.decision_in_region},
                {"decision_reason", decision.decision_reason},
                {"allow_manual_override", decision.allow_manual_override}};
}

// ---- The listing ----

void add_connecting(Listing& list, const Configuration& c) {
  // Computed from the whole configuration, although the source shown is that of the AlwaysOn field
  // alone.
  list.add(F::AlwaysOn, "always_on", settings::is_switched_on(c));
  list.add(F::SwitchLocked, "switch_locked", c.switch_locked);
  // Integer division drops the seconds left over: 90 becomes 1, and anything below 60 becomes 0.
  // The optional has to be tested here because the division needs its value.
  if (c.auto_connect) list.add(F::AutoConnect, "auto_connect_after_min", *c.auto_connect / 60);
  list.add(F::OperationMode, "operation_mode", word_for(c.operation_mode));
  // Belongs to the field OperationMode and not to F::ProxyPort, so the port shares the source of
  // the mode and stands directly after it.
  list.add(F::OperationMode, "proxy_port", c.operation_mode.proxy_port());
  list.add(F::DisableForWifi, "disable_for_wifi", c.disable_for_wifi);
  list.add(F::DisableForEthernet, "disable_for_ethernet", c.disable_for_ethernet);
  list.add(F::DisableForNetworks, "disable_for_ssids", c.disable_for_networks);
  const settings::DohResolvers resolvers = settings::doh_resolvers(c);
  list.add(F::GatewayId, "doh_hostname", resolvers.hostname);
  list.add(F::GatewayId, "doh_resolver_ips", resolvers.ips);
  list.add(F::DnsLogUntil, "dns_log_until", end_of(c.dns_log_until));
  list.add(F::Onboarding, "onboarding", c.onboarding);
}

void add_exceptions(Listing& list, const Configuration& c) {
  // Binds the members by position, so a change to their number or order in SplitConfig has to be
  // followed here.
  const auto& [mode, ips, hosts] = c.split_config;
  list.add(F::SplitConfig, "split_tunnel_mode",
           mode == settings::SplitConfig::Include ? "include" : "exclude");
  list.add_last(F::SplitConfig, "split_tunnel_ips", json_of(ips, [](const auto& entry) {
                  return described(json_of(entry.address), entry.description);
                }));
  list.add(F::SplitConfig, "split_tunnel_hosts", json_of(hosts, [](const auto& entry) {
             return described(entry.host, entry.description);
           }));
  list.add(F::FallbackDomains, "fallback_domains", json_of(c.fallback_domains, fallback_domain));
  list.add(F::DisableAutoFallback, "disable_auto_fallback", c.disable_auto_fallback);
  // Unset and 0 both mean off: then the flag is false and the number of seconds is left out. Any
  // other number gives true and is shown as well.
  const bool detects_portals = c.captive_portal.value_or(0) != 0;
  list.add(F::CaptivePortal, "captive_portal_detection_enabled", detects_portals);
  if (detects_portals)
    list.add(F::CaptivePortal, "captive_portal_firewall_off_secs", c.captive_portal);
}

void add_managed_configuration(Listing& list, const settings::Config& config) {
  constexpr F field = F::LocalPolicyConfigName;
  const auto* named = std::get_if<settings::NamedConfig>(&config);
  const auto* pre_login = std::get_if<settings::PreLoginConfig>(&config);
  // The type is added first and so leads among the sources, but add_last puts it behind mdm_config
  // or post_login_delay_secs among the settings. A configuration that is neither named nor
  // pre-login counts as "single".
  list.add_last(field, "config_type", named ? "mdm" : pre_login ? "pre_login" : "single");
  if (named) list.add(field, "mdm_config", named->name);
  if (pre_login && pre_login->options.post_login_delay) {
    // Dividing one duration by another gives a plain number, here of seconds.
    list.add(field, "post_login_delay_secs",
             *pre_login->options.post_login_delay / std::chrono::seconds(1));
  }
}

void add_organization(Listing& list, const Configuration& c) {
  list.add(F::SupportUrl, "support_url", c.support_url);
  list.add(F::Organization, "organization", c.organization);
  if (c.config_name) add_managed_configuration(list, *c.config_name);
  list.add(F::AuthClientId, "auth_client_id", c.auth_client_id);
  list.add(F::AllowModeSwitch, "allow_mode_switch", c.allow_mode_switch);
  list.add(F::AppleConnectivityCheck, "apple_connectivity_check_ips", c.apple_connectivity_check);
  list.add(F::AllowUpdates, "allow_updates", c.allow_updates);
  list.add(F::AllowedToLeave, "allowed_to_leave", c.allowed_to_leave);
  list.add(F::ProfileId, "profile_id", c.profile_id);
}

void add_routing(Listing& list, const Configuration& c) {
  list.add(F::DisableConnectivityChecks, "disable_connectivity_checks",
           c.disable_connectivity_checks);
  list.add(F::ForceDohOutsideTunnel, "doh_outside_tunnel", c.doh_outside_tunnel);
  list.add(F::OverrideVaylEndpoint, "override_vayl_endpoint", c.override_vayl_endpoint);
  list.add(F::OverrideApiEndpoint, "override_api_endpoint", c.override_api_endpoint);
  list.add(F::OverrideDohEndpoint, "override_doh_endpoint", c.override_doh_endpoint);
  list.add(F::OverrideTunnelMtu, "override_tunnel_mtu", c.override_tunnel_mtu);
  // The name says the opposite of the field, so the value is negated: true becomes false. The test
  // for presence comes first because negating the optional itself would ask whether it is set.
  if (c.non_primary_dns)
    list.add(F::NonPrimaryDns, "set_as_primary_dns_server", !*c.non_primary_dns);
  list.add(F::TunnelProvider, "tunnel_provider", c.tunnel_provider);
  list.add(F::EnforceRoutes, "enforce_routes", c.enforce_routes);
  list.add(F::PersistentTunnelDevice, "persistent_tunnel_device", c.persistent_tunnel_device);
  // Without minutes both entries are missing; lan_access_allowed is not written as false. The
  // subnet size below does not depend on this.
  if (const auto& minutes = c.lan_allow_settings.minutes) {
    list.add(F::LanAllowSettings, "lan_access_allowed", true);
    // Lists what get() yields, which can differ from the number put in: in the tests 200 minutes
    // come out as 120, and a subnet size of 4 as 8.
    list.add(F::LanAllowSettings, "lan_access_ends_in_min",
             minutes->get().duration() / std::chrono::minutes(1));
  }
  list.add(F::LanAllowSettings, "lan_subnet_size", c.lan_allow_settings.subnet_size.get());
  list.add(F::AllowUnrestrictedLanOverride, "allow_unrestricted_lan_override",
           c.allow_unrestricted_lan_override);
}

void add_protection(Listing& list, const Configuration& c) {
  using record::display_of;
  list.add(F::VaylTunnelProtocol, "vayl_tunnel_protocol", c.vayl_tunnel_protocol);
  list.add(F::QlogLogUntil, "qlog_log_until", end_of(c.qlog_log_until));
  list.add(F::MultiUserRegistration, "multi_user_registration", c.multi_user_registration);
  list.add(F::ServiceRecoveryTaskEnabled, "service_recovery_task_enabled",
           c.service_recovery_task_enabled);
  list.add(F::HardwareBackedRegistration, "hardware_backed_registration",
           c.hardware_backed_registration);
  list.add(F::MasqueSettings, "masque_http_version", display_of(c.masque_settings.http_version));
  list.add(F::PkixConfig, "pkix_config", c.pkix_config.transform(pkix));
  // Made into JSON first, so a field with a source but no value shows null, unlike pkix_config
  // above, which is then left out.
  list.add(F::EmergencyDisconnect, "emergency_disconnect",
           json_of(wire_form_if_set(c.emergency_disconnect)));
  list.add(F::RegisterInterfaceIpWithDns, "register_interface_ip_with_dns",
           c.register_interface_ip_with_dns);
  // Not optional, so given a source both keys are there, with [] for an empty list.
  list.add(F::AnycastSplitIps, "anycast_split_ips",
           Object{{"always_exclude", json_of(c.anycast_split_ips.always_exclude)},
                  {"always_include", json_of(c.anycast_split_ips.always_include)}});
  list.add(F::ComplianceEnvironment, "compliance_environment",
           display_of(c.compliance_environment));
  // The display text goes to scripts as it is, for instance "All interfaces".
  list.add(F::FirewallScope, "firewall_scope", display_of(c.firewall_scope));
  list.add(F::SccmVpnBoundarySupport, "sccm_vpn_boundary_support", c.sccm_vpn_boundary_support);
  list.add(F::PostQuantumSupport, "post_quantum_config", c.post_quantum);
  list.add(F::SpeedTestSettings, "speed_test_settings", speed_test(c.speed_test_settings));
  list.add(F::ExternalEmergencySignalSettings, "external_emergency_signal_config",
           c.external_emergency_signal_settings.transform(external_signal));
  list.add(F::LocalEmergencySignalSettings, "local_emergency_signal_config",
           wire_form_if_set(c.local_emergency_signal_settings));
}

void add_tuning(Listing& list, const Configuration& c) {
  list.add(F::EnablePmtud, "enable_pmtud", c.enable_pmtud);
  // Here and below, transform with a pointer to member takes the plain number out of its wrapper
  // type and lets an unset value stay unset.
  list.add(F::PmtudSearchInterval, "pmtud_search_interval_secs",
           c.pmtud_search_interval_secs.transform(&settings::NonZeroSeconds::count));
  list.add(F::TunnelReceiveBuffer, "tunnel_receive_buffer_bytes",
           c.tunnel_receive_buffer_bytes.transform(&settings::TunnelReceiveBuffer::bytes));
  list.add(F::MdmFileDebounce, "mdm_file_debounce_secs", c.mdm_file_debounce_secs);
  list.add(F::MdmFileUnavailableDebounce, "mdm_file_unavailable_debounce_secs",
           c.mdm_file_unavailable_debounce_secs);
  list.add(F::ManagedNetworkProbeInterval, "managed_network_probe_interval_secs",
           c.managed_network_probe_interval_secs);
  list.add(F::ManagedNetworkProbeCount, "managed_network_probe_count",
           c.managed_network_probe_count.transform(&settings::ManagedNetworkProbeCount::to_form));
  list.add(F::EnableDohMssClamp, "enable_doh_mss_clamp", c.enable_doh_mss_clamp);
  list.add(F::Multicast, "multicast", c.multicast);
  list.add(F::AlwaysOnQlogMaxMb, "always_on_qlog_max_mb", c.always_on_qlog_max_mb);
  list.add(F::DnsPolicy, "dns_policy", Object{{"doh_ips", json_of(c.dns_policy.doh_ips)}});
  list.add(F::NetworkHealthThresholds, "network_health_thresholds",
           wire_form(c.network_health_thresholds));
  list.add(F::ProxyCongestionControlOverride, "proxy_congestion_control_override",
           c.proxy_cc_override.transform(settings::algorithm_name));
  list.add(F::HighTimeoutsEnabled, "high_timeouts_enabled", c.high_timeouts_enabled);
  // An empty list is left out, which add would not do by itself: it would write [], as it does for
  // the fallback domains.
  if (const auto& suffixes = c.dns_search_suffixes; !suffixes.empty())
    list.add(F::DnsSearchSuffixes, "dns_search_suffixes", json_of(suffixes, search_suffix));
}

void add_deployment(Listing& list, const Configuration& c) {
  // The version and the override at the end show null when unset, because json_of is applied to
  // the optional; global_acceleration between them is left out instead.
  list.add(F::VersionConfig, "version_config", json_of(c.version_config.transform(version)));
  list.add(F::AllowManagedDeployments, "allow_managed_deployments", c.allow_managed_deployments);
  list.add(F::UninstallProtection, "uninstall_protection", c.uninstall_protection);
  list.add(F::EnableDeviceCredentialAuthentication, "enable_device_credential_authentication",
           c.enable_device_credential_authentication);
  list.add(F::GlobalAcceleration, "global_acceleration",
           c.global_acceleration.transform(acceleration));
  list.add(F::GlobalAccelerationOverride, "global_acceleration_override",
           json_of(c.global_acceleration_override));
}

}  // namespace

CliOutput settings_output(const settings::ConfigurationWithSources& listed) {
  Listing list(listed.sources);
  // The order here decides that of the sources. The braces need a single type for their elements,
  // so each function must have the same signature. A setting that none of them adds is missing
  // from the output without an error here; the last test in settings_output_test.cc finds such
  // fields.
  for (auto add : {add_connecting, add_exceptions, add_organization, add_routing, add_protection,
                   add_tuning, add_deployment}) {
    add(list, *listed.config);
  }
  return {listed.to_text(), std::move(list).finish()};
}

}  // namespace vayl_cli
