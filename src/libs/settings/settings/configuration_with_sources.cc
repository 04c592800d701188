/*
 * Turns the effective configuration and the map of its sources into a listing for people.
 * `to_text` walks the settings in a fixed order and feeds a `Listing`, which looks up each source,
 * puts it before the label and gathers the text. The `shown` overloads decide how a value reads,
 * and the `list_` functions write the entries that span several lines or need several fields. Some
 * entries always appear, others only when their value is set or a source is recorded.
 */
#include "settings/configuration_with_sources.h"

#include <algorithm>

#include "record/describe.h"
#include "settings/field_name.h"
#include "settings/global_configuration.h"
#include "settings/queries.h"

namespace settings {

DESCRIBE_RECORD(ConfigurationWithSources) {
  record.field("config", config);
  record.field("sources", sources);
}

namespace {

// ---- Values as people read them ----

std::string shown(const std::string& text) { return text; }
// A bare string literal would choose this overload and read as "true", because pointer to bool
// beats the conversion to `std::string`. Pass texts to `line` as `std::string`.
std::string shown(bool value) { return value ? "true" : "false"; }

// `bool` is an unsigned integral type too, but the plain function above wins over this template. A
// one-byte number prints as a number, not as a character, since `to_string` takes it as an
// integer.
template <class T>
  requires std::unsigned_integral<T>
std::string shown(T number) {
  return std::to_string(number);
}

// Covers the enumerations, `SettingsSource` among them, so the word in front of each line comes
// from here.
template <class T>
  requires std::is_enum_v<T>
std::string shown(T value) {
  return std::string(record::display_of(value));
}

template <class T>
  requires requires(const T& value) { value.to_text(); }
std::string shown(const T& value) {
  return value.to_text();
}

// Overloads for single types have to stand above `joined` and `Listing`. Those templates look up
// `shown` where they are defined, and argument-dependent lookup does not reach into this unnamed
// namespace.
std::string shown(const DnsSearchSuffix& suffix) { return suffix.suffix; }
std::string shown(NonZeroSeconds seconds) { return shown(seconds.count()) + " seconds"; }

// An unset count stays unset instead of becoming a text, so that `line_if_recorded` can still
// leave its line out.
std::optional<std::string> seconds(std::optional<std::uint64_t> count) {
  return count.transform([](std::uint64_t set) { return shown(set) + " seconds"; });
}

std::string joined(const auto& values) {
  std::string text;
  std::string_view separator;
  for (const auto& value : values) {
    // `exchange` returns the old separator and stores the comma, so the first value gets nothing
    // in front and each later one gets ", ". No values give an empty text.
    text += std::exchange(separator, ", ");
    text += shown(value);
  }
  return text;
}

std::string in_brackets(const auto& values) { return "[" + joined(values) + "]"; }

// The separator belongs to the description: "office" with a tab gives a tab and "(office)", and no
// description gives nothing at all. A description that is set but empty still prints "()".
std::string in_parentheses(const std::optional<std::string>& description,
                           std::string_view separator) {
  return description ? std::string(separator) + "(" + *description + ")" : "";
}

// ---- The listing ----

class Listing {
 public:
  // Keeps a reference, so the map must outlive the listing. `to_text` passes its own member, which
  // does.
  explicit Listing(const std::map<FieldName, SettingsSource>& sources) : sources_(sources) {}

  bool has_source(FieldName name) const { return sources_.contains(name); }

  void heading(FieldName name, std::string_view label) {
    auto source = sources_.find(name);
    // A setting missing from the map reads "(not set)", the same as one recorded as `NotSet`.
    heading(source == sources_.end() ? SettingsSource::NotSet : source->second, label);
  }
  // Leaves the line open after the colon. A call of `below` has to follow, with the value or with
  // an empty text, or the next heading would land on the same line.
  void heading(SettingsSource source, std::string_view label) {
    text_ += "(" + shown(source) + ")\t" + std::string(label) + ":";
  }
  // One line, whatever people and policies have written into their names.
  void below(std::string line) {
    // Without this, a line break in a support URL or a description could start what looks like
    // another setting's line. Each character is replaced by itself, so "\r\n" becomes two spaces;
    // tabs stay. The closing line break is added afterwards.
    std::ranges::replace_if(line, [](char c) { return c == '\n' || c == '\r'; }, ' ');
    text_ += line + "\n";
  }

  // `Source` is a `FieldName` to look up, or a `SettingsSource` to print as it is for values that
  // no single setting holds.
  template <class Source, class T>
  void line(Source source, std::string_view label, const T& value) {
    heading(source, label);
    below(" " + shown(value));
  }

  template <class T>
  void line_if_set(FieldName name, std::string_view label, const std::optional<T>& value) {
    if (value) line(name, label, *value);
  }

  // For a value that is always there, the source alone decides. An optional goes to the more
  // specialised overload below, which wants both a source and a value: a setting that is recorded
  // but empty gets no line.
  template <class T>
  void line_if_recorded(FieldName name, std::string_view label, const T& value) {
    if (has_source(name)) line(name, label, value);
  }
  template <class T>
  void line_if_recorded(FieldName name, std::string_view label, const std::optional<T>& value) {
    if (has_source(name)) line_if_set(name, label, value);
  }

  // Moves the text out, so nothing may be added or read afterwards.
  std::string take() { return std::move(text_); }

 private:
  const std::map<FieldName, SettingsSource>& sources_;
  std::string text_ = "Merged configuration:\n";
};

using F = FieldName;
using Configuration = GlobalConfiguration;

void list_emergency(Listing& list, const Configuration& c) {
  const auto& emergency = c.emergency_disconnect;
  // A request that is present but does not ask for a disconnect is treated like none.
  if (!emergency || !emergency->disconnect) return;
  std::string effective = shown(emergency->source);
  std::string active = emergency->active_sources.to_text();
  list.line(F::EmergencyDisconnect, "Emergency disconnect",
            "true (sources: " + (active.empty() ? effective : active) +
                ", effective: " + effective + ", issued @ " + emergency->timestamp.to_text() + ")");
}

void list_split_tunnel(Listing& list, const SplitConfig& split) {
  bool includes = split.mode == SplitConfig::Include;
  list.heading(F::SplitConfig,
               includes ? "Include mode, with hosts/ips" : "Exclude mode, with hosts/ips");
  // Ends the heading's line, so that the entries start on their own lines. Networks come before
  // hosts, whatever order they were configured in relative to each other.
  list.below("");
  for (const SplitAddress& each : split.ips) {
    list.below("  " + shown(each.address) + in_parentheses(each.description, " "));
  }
  for (const SplitHost& each : split.hosts) {
    list.below("  " + each.host + in_parentheses(each.description, " "));
  }
  // Exclude mode closes with an empty line and include mode does not; the tests compare the text
  // exactly.
  if (!includes) list.below("");
}

void list_fallback_domains(Listing& list, const std::vector<FallbackDomain>& domains) {
  list.heading(F::FallbackDomains, "Fallback domains");
  list.below("");
  for (const FallbackDomain& each : domains) {
    list.below("  " + each.suffix + in_parentheses(each.description, "\t") +
               (each.dns_server ? "\t-> " + in_brackets(*each.dns_server) : ""));
  }
}

void list_global_acceleration(Listing& list, const Configuration& c) {
  const auto& acceleration = c.global_acceleration;
  // Without acceleration data the whole block is left out, even if a manual override is set.
  if (!acceleration) return;
  list.heading(F::GlobalAcceleration, "Global Acceleration");
  list.below("");
  // The debug form keeps an unset override visible, as it wraps a set one: "Some(Anycast)".
  list.below("  Manual override: " + record::to_debug(c.global_acceleration_override));
  list.below("  Decision in region: " + shown(acceleration->decision_in_region));
  list.below("  Decision reason: " + acceleration->decision_reason);
  list.below("  Allow manual override: " + shown(acceleration->allow_manual_override));
}

}  // namespace

std::string ConfigurationWithSources::to_text() const {
  // `config` must point to a configuration; it is not checked here.
  const Configuration& c = *config;
  Listing list(sources);
  list.line(F::ComplianceEnvironment, "Compliance Environment", c.compliance_environment);
  list_emergency(list, c);
  // The value is computed from the configuration as a whole and can differ from the plain
  // `always_on` setting, so it carries "derived" instead of a layer.
  list.line(SettingsSource::Derived, "Always On", is_switched_on(c));
  list.line(F::SwitchLocked, "Switch Locked", c.switch_locked);
  // Held in seconds and shown in whole minutes, rounded down: 150 gives 2, and anything below 60
  // gives 0.
  if (c.auto_connect) list.line(F::AutoConnect, "Auto Connect", *c.auto_connect / 60);
  list.line(F::OperationMode, "Mode", c.operation_mode);
  list.line(F::VaylTunnelProtocol, "VAYL tunnel protocol", c.vayl_tunnel_protocol);
  // `value_or` only fills in what people see. The source still reads "(not set)" when no layer
  // chose a provider.
  list.line(F::TunnelProvider, "Tunnel Provider",
            c.tunnel_provider.value_or(TunnelProvider::Daemon));
  list.line(F::EnforceRoutes, "Enforce Routes", c.enforce_routes);
  list.line(F::PersistentTunnelDevice, "Persistent Tunnel Device",
            c.persistent_tunnel_device.value_or(false));
  list.heading(F::MasqueSettings, "MASQUE Protocol Settings");
  // The space stays at the end of the heading's line, unlike the empty text used for the other
  // blocks.
  list.below(" ");
  list.below("  HTTP Version: " + shown(c.masque_settings.http_version));
  list.line(F::PkixConfig, "PKIX config", c.pkix_config ? shown(*c.pkix_config) : "not set");
  list.line(F::PostQuantumSupport, "Post-quantum support for MASQUE", c.post_quantum);
  list.line(F::DisableForWifi, "Disabled for Wifi", c.disable_for_wifi);
  list.line(F::DisableForEthernet, "Disabled for Ethernet", c.disable_for_ethernet);
  if (!c.disable_for_networks.empty()) {
    list.line(F::DisableForNetworks, "Trusted for", joined(c.disable_for_networks));
  }
  DohResolvers resolvers = doh_resolvers(c);
  // The resolvers follow from several settings but the line has room for one source. A recorded
  // gateway takes precedence; otherwise the source of `Families` is shown, even if that is "(not
  // set)".
  list.line(list.has_source(F::GatewayId) ? F::GatewayId : F::Families, "Resolve via",
            resolvers.hostname + " @ " + in_brackets(resolvers.ips));
  // No end time means no line, whereas the qlog setting below is always listed, in its debug form.
  if (auto end = c.dns_log_until.end_time()) {
    list.line(F::DnsLogUntil, "DNS logging until", timing::DateTime(*end));
  }
  list.line(F::QlogLogUntil, "qlog log until", c.qlog_log_until.to_debug());
  list.line_if_set(F::OverrideVaylEndpoint, "Override VAYL endpoint", c.override_vayl_endpoint);
  list.line_if_set(F::OverrideApiEndpoint, "Override VAYL API", c.override_api_endpoint);
  list.line_if_set(F::OverrideDohEndpoint, "Override DoH endpoint", c.override_doh_endpoint);
  list.line_if_set(F::ForceDohOutsideTunnel, "DoH outside the tunnel", c.doh_outside_tunnel);
  list.line_if_set(F::OverrideTunnelMtu, "Tunnel MTU", c.override_tunnel_mtu);
  // From here to the always-on qlog size, a line needs a recorded source. A value that merely
  // holds its initial state is left out, which keeps the listing short.
  list.line_if_recorded(F::EnablePmtud, "PMTUD enabled", c.enable_pmtud);
  list.line_if_recorded(F::PmtudSearchInterval, "PMTUD search interval",
                        c.pmtud_search_interval_secs);
  list.line_if_recorded(F::MdmFileDebounce, "MDM file debounce", seconds(c.mdm_file_debounce_secs));
  list.line_if_recorded(F::MdmFileUnavailableDebounce, "MDM file unavailable debounce",
                        seconds(c.mdm_file_unavailable_debounce_secs));
  list.line_if_recorded(F::ManagedNetworkProbeInterval, "Managed network probe interval",
                        seconds(c.managed_network_probe_interval_secs));
  list.line_if_recorded(F::TunnelReceiveBuffer, "Tunnel receive buffer",
                        c.tunnel_receive_buffer_bytes);
  list.line_if_recorded(F::ManagedNetworkProbeCount, "Managed network probe count",
                        c.managed_network_probe_count);
  list.line_if_recorded(F::EnableDohMssClamp, "DoH MSS clamp enabled", c.enable_doh_mss_clamp);
  list.line_if_recorded(F::Multicast, "Multicast", c.multicast);
  list.line_if_recorded(F::AlwaysOnQlogMaxMb, "Always-on qlog max MiB", c.always_on_qlog_max_mb);
  list.line(F::Onboarding, "Onboarding", c.onboarding);
  list_split_tunnel(list, c.split_config);
  list_fallback_domains(list, c.fallback_domains);
  // Tells whether both halves of the credentials are present. The secret itself must not be
  // printed; the ID has its own line further down.
  list.line(F::AuthClientId, "Daemon Guild Auth", c.auth_client_id && c.auth_client_secret);
  list.line(F::DisableAutoFallback, "Disable Auto Fallback", c.disable_auto_fallback);
  list.line_if_set(F::CaptivePortal, "Captive Portal", c.captive_portal);
  list.line_if_set(F::SupportUrl, "Support URL", c.support_url);
  list.line_if_set(F::Organization, "Organization", c.organization);
  list.line_if_set(F::AuthClientId, "Auth Client ID", c.auth_client_id);
  list.line_if_set(F::AllowModeSwitch, "Allow Mode Switch", c.allow_mode_switch);
  list.line(F::AllowUpdates, "Allow Updates", c.allow_updates);
  list.line(F::AllowManagedDeployments, "Allow Managed Deployments", c.allow_managed_deployments);
  list.line(F::VersionConfig, "Version Config",
            c.version_config ? "target=" + c.version_config->target_client_version : "none");
  list.line_if_set(F::AllowedToLeave, "Allowed to Leave Org", c.allowed_to_leave);
  list.line(F::UninstallProtection, "Uninstall Protection Policy", c.uninstall_protection);
  list.line(F::EnableDeviceCredentialAuthentication, "Device Credential Authentication",
            c.enable_device_credential_authentication);
  std::string connectivity_checks;
  for (const ip::Network& each : c.apple_connectivity_check) {
    connectivity_checks += shown(each) + "; ";
  }
  list.line(F::AppleConnectivityCheck, "Known apple connectivity check IPs", connectivity_checks);
  list.line_if_set(F::DisableConnectivityChecks, "Connectivity Checks Disabled",
                   c.disable_connectivity_checks);
  list.line_if_set(F::NonPrimaryDns, "Do not set DNS Servers", c.non_primary_dns);
  // The text of the minutes brings its own "for" and unit, so the line reads "Allowed for 7200
  // seconds on a /24 subnet".
  if (const auto& minutes = c.lan_allow_settings.minutes) {
    list.line(F::LanAllowSettings, "LAN Access Settings",
              "Allowed " + shown(minutes->get()) + " on a " +
                  shown(c.lan_allow_settings.subnet_size) + " subnet");
  }
  list.line_if_recorded(F::AllowUnrestrictedLanOverride, "Unrestricted LAN override allowed",
                        c.allow_unrestricted_lan_override);
  list.line_if_set(F::LocalPolicyConfigName, "MDM Configuration", c.config_name);
  list.line_if_set(F::ProfileId, "Profile ID", c.profile_id);
  list.line(F::MultiUserRegistration, "Multi User Registration", c.multi_user_registration);
  list.line(F::ServiceRecoveryTaskEnabled, "Service Recovery Task Enabled",
            c.service_recovery_task_enabled);
  list.line_if_recorded(F::HardwareBackedRegistration, "Hardware Backed Registration",
                        c.hardware_backed_registration);
  list.line(F::RegisterInterfaceIpWithDns, "Register Tunnel Interface IP",
            c.register_interface_ip_with_dns);
  list.line(F::FirewallScope, "Firewall Scope", c.firewall_scope);
  list.line_if_recorded(F::SccmVpnBoundarySupport, "SCCM VPN Boundary Support",
                        c.sccm_vpn_boundary_support);
  list.line_if_recorded(F::HighTimeoutsEnabled, "High Timeouts", c.high_timeouts_enabled);
  // The debug text is never unset, so a recorded source is enough for this line, and empty
  // overrides show as "{}".
  list.line_if_recorded(F::DynamicTimeoutOverrides, "Dynamic Timeout Overrides",
                        record::to_debug(c.dynamic_timeout_overrides));
  // `algorithm_name` needs a value, so the check has to come before the call; `line_if_recorded`
  // would test too late, after its arguments are evaluated.
  if (c.proxy_cc_override) {
    list.line_if_recorded(F::ProxyCongestionControlOverride,
                          "Proxy Mode Congestion Control Override",
                          algorithm_name(*c.proxy_cc_override));
  }
  if (!c.dns_search_suffixes.empty()) {
    list.line(F::DnsSearchSuffixes, "DNS Search Suffixes", joined(c.dns_search_suffixes));
  }
  list_global_acceleration(list, c);
  return list.take();
}

}  // namespace settings
