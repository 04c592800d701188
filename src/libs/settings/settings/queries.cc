/*
 * Answers questions that several settings decide together, from the configurations passed in and
 * without state of its own. requires_restart() walks the settings table and lets the effect named
 * in each row judge the change. Some effects compare derived answers, such as the selected
 * endpoints, so a setting can change without a restart when the answer stays the same.
 * diff_string() compares redacted copies, so what must not reach a log is replaced before any text
 * is made.
 */
#include "settings/queries.h"

#include <limits>

#include "events/log.h"
#include "product/service_addresses.h"
#include "record/describe.h"
#include "record/diff.h"
#include "settings/global_configuration.h"
#include "url/passwords.h"

namespace settings {
namespace {

using C = GlobalConfiguration;

// Takes pointers to members and stops at the first whose values differ.
bool differs(const C& before, const C& after, auto... members) {
  return ((before.*members != after.*members) || ...);
}

bool is_disconnected_by_emergency(const C& configuration) {
  return configuration.emergency_disconnect && configuration.emergency_disconnect->disconnect;
}

// Without signal settings there is no address, so adding or removing them counts as a change of
// address.
std::optional<ip::Address> signal_ip(const C& configuration) {
  const auto& signal = configuration.external_emergency_signal_settings;
  return signal ? std::optional(signal->get_signal_ip()) : std::nullopt;
}

}  // namespace

bool is_switched_on(const C& configuration) {
  // The lock is looked at first, so neither `always_on` nor a running pause matters while it is
  // set.
  if (configuration.switch_locked) return !is_disconnected_by_emergency(configuration);
  // This asks whether there is a value, not whether it is zero. Unset follows `always_on`, while a
  // 0 goes on to the pause.
  if (!configuration.auto_connect) return configuration.always_on;
  return configuration.unpause_time.expired();
}

std::uint64_t pause_end_secs(const C& configuration) {
  constexpr std::uint64_t never = std::numeric_limits<std::uint64_t>::max();
  const EndTime& end = configuration.unpause_time;
  if (end.is_indefinite()) return never;
  // With no end set, `auto_connect` decides: unset or 0 gives the largest number, as nothing will
  // switch the connection on by itself, and a value such as 5 gives 0.
  if (end.is_none()) return configuration.auto_connect.value_or(0) == 0 ? never : 0;
  // Fractions are cut off, so 1.9 seconds left give 1.
  return static_cast<std::uint64_t>(
      std::chrono::duration_cast<std::chrono::seconds>(end.remaining()).count());
}

// ---- Modes ----

bool has_tunnel(OperationMode mode) {
  using enum OperationMode::Kind;
  return mode == Vayl || mode == VaylWithDnsOverHttps || mode == VaylWithDnsOverTls ||
         mode == TunnelOnly;
}

bool proxies_dns(OperationMode mode) {
  using enum OperationMode::Kind;
  // Lists the exceptions, so a mode added later counts as proxying DNS until it is named here.
  // has_tunnel() lists its members and would answer no for it.
  return mode != VaylProxy && mode != PostureOnly && mode != TunnelOnly;
}

bool uses_network_extension(const C& configuration) {
  if (configuration.tunnel_provider != TunnelProvider::NetworkExtension) return false;
  // A tunnel is enough by itself. A mode that only proxies DNS needs the extension unless
  // `non_primary_dns` is true.
  return has_tunnel(configuration.operation_mode) ||
         (proxies_dns(configuration.operation_mode) && configuration.non_primary_dns != true);
}

// ---- Changes ----

namespace {

// The effects of table.inc: whether the connection restarts when the setting changes.
template <class T>
bool restarts(const C& before, const C& after, T C::* setting) {
  return before.*setting != after.*setting;
}
bool stays(const C&, const C&, auto) { return false; }
// Only a part of these settings concerns the connection.
bool restarts_by_emergency(const C& before, const C& after, auto) {
  return is_disconnected_by_emergency(before) != is_disconnected_by_emergency(after);
}
bool restarts_by_signal_ip(const C& before, const C& after, auto) {
  return signal_ip(before) != signal_ip(after);
}
// The setting must have changed and so must a selection. While Anycast is an allowed choice on
// both sides, both selections are empty, so a new override address causes no restart.
bool restarts_by_endpoints(const C& before, const C& after, auto setting) {
  return restarts(before, after, setting) &&
         (select_vayl_endpoints(before) != select_vayl_endpoints(after) ||
          select_api_endpoints(before) != select_api_endpoints(after));
}

}  // namespace

bool requires_restart(const C& before, const C& after) {
// Rows for layers only have no member in GlobalConfiguration, so they must expand to nothing here.
#define LAYER_ONLY(...)
// `effect` is the name of one of the functions above, so a new effect in the table needs a
// function of that name here.
#define SETTING(type, key, unset, effect, ...) \
  if (effect(before, after, &C::key)) return true;
#include "settings/table.inc"
  return false;
}

// The list is kept by hand: a new setting that affects how names are resolved has to be added, or
// old addresses stay in use.
bool invalidates_dynamic_split_tunnel_cache(const C& before, const C& after) {
  return differs(before, after, &C::operation_mode, &C::split_config, &C::fallback_domains,
                 &C::disable_auto_fallback, &C::families, &C::gateway_id, &C::dns_policy,
                 &C::compliance_environment, &C::doh_outside_tunnel, &C::override_doh_endpoint);
}

std::string diff_string(const C& before, const C& after) {
  // A changed bundle still shows up, as its digest differs. A changed reason does not, since both
  // sides then hold the same word.
  C shown_before = without_decision_reason(with_redacted_pkix_for_logging(before));
  C shown_after = without_decision_reason(with_redacted_pkix_for_logging(after));
  if (before.unpause_time == after.unpause_time) {
    // The text has a pause's remaining time, which differs from one moment to the next.
    shown_before.unpause_time = shown_after.unpause_time = EndTime();
  }
  return url::without_passwords(record::diff_string(shown_before, shown_after));
}

C with_redacted_pkix_for_logging(const C& configuration) {
  C copy = configuration;
  if (copy.pkix_config) {
    // The digest is stored as if it were the bundle, so ca_bundle_hash() of the copy is the digest
    // of this short text. The copy is fit for showing, not for connecting or for redacting again.
    copy.pkix_config->ca_bundle = CaBundle("sha256:" + copy.pkix_config->ca_bundle_hash());
  }
  return copy;
}

// Works on its own copy, taken by value, so the caller's configuration keeps the reason.
C without_decision_reason(C configuration) {
  auto& acceleration = configuration.global_acceleration;
  if (acceleration) acceleration->decision_reason = "REDACTED";
  return configuration;
}

// ---- Endpoints ----

namespace {

// An address that somebody set comes before those of global acceleration, and neither counts while
// the usual endpoints are wanted.
template <class Address>
std::optional<std::vector<Address>> select_endpoints(const C& configuration,
                                                     const std::optional<Address>& override,
                                                     std::vector<Address> accelerated) {
  if (const auto& acceleration = configuration.global_acceleration) {
    const auto& choice = configuration.global_acceleration_override;
    // An allowed manual choice settles the matter: Anycast keeps the usual endpoints, and any
    // other choice skips the region check. Without one, or when it is not allowed, autoswitch
    // outside the region keeps the usual endpoints even if an override is set.
    if (acceleration->allow_manual_override && choice) {
      if (*choice == GlobalAccelerationOverride::Anycast) return std::nullopt;
    } else if (acceleration->autoswitch && !acceleration->decision_in_region) {
      return std::nullopt;
    }
  }
  if (override) return std::vector{*override};
  // No value, rather than an empty list, tells callers to keep the usual endpoints.
  if (accelerated.empty()) return std::nullopt;
  return accelerated;
}

}  // namespace

std::optional<std::vector<ip::Address>> select_api_endpoints(const C& configuration) {
  std::vector<ip::Address> accelerated;
  if (const auto& acceleration = configuration.global_acceleration) {
    // Only the address is kept, so two endpoints that differ just in their port give the same
    // address twice.
    for (const ip::SocketAddress& endpoint : acceleration->api_endpoints) {
      accelerated.push_back(endpoint.address);
    }
  }
  return select_endpoints(configuration, configuration.override_api_endpoint,
                          std::move(accelerated));
}

std::optional<std::vector<ip::SocketAddress>> select_vayl_endpoints(const C& configuration) {
  std::vector<ip::SocketAddress> accelerated;
  if (const auto& acceleration = configuration.global_acceleration) {
    // Any protocol other than Masque gets the WireGuard list.
    accelerated = configuration.vayl_tunnel_protocol == VaylTunnelProtocol::Masque
                      ? acceleration->masque_endpoints
                      : acceleration->wireguard_endpoints;
  }
  return select_endpoints(configuration, configuration.override_vayl_endpoint,
                          std::move(accelerated));
}

// ---- DNS over HTTPS ----

DESCRIBE_RECORD(DohResolvers) {
  record.field("ips", ips);
  record.field("hostname", hostname);
}

DohResolvers doh_resolvers(const C& configuration) {
  // A gateway ID takes precedence, and `families` is then not looked at. The ID becomes the first
  // label of the host name, so `abc` gives `abc.` followed by the suffix.
  if (const auto& gateway_id = configuration.gateway_id) {
    bool is_fedramp = configuration.compliance_environment == ComplianceEnvironment::FedrampHigh;
    std::string_view suffix =
        is_fedramp ? product::fedramp_doh_domain : product::organization_doh_domain;
    LOG_DEBUG("Using gateway ID").with("gateway_id", *gateway_id).with("doh_suffix", suffix);
    return {configuration.dns_policy.doh_resolver_ips(), *gateway_id + "." + std::string(suffix)};
  }
  // Unset counts as Off, which leaves the switch for the general resolvers at the end.
  switch (configuration.families.value_or(Families::Off)) {
    case Families::Off:
      break;
    case Families::Malware:
      return {{product::malware_doh_addresses.begin(), product::malware_doh_addresses.end()},
              std::string(product::malware_doh_host)};
    case Families::Full:
      return {{product::family_doh_addresses.begin(), product::family_doh_addresses.end()},
              std::string(product::family_doh_host)};
  }
  return {consumer_quorvane_dns_ips(), std::string(product::doh_host)};
}

}  // namespace settings
