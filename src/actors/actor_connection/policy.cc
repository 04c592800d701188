/*
 * Derives the status to show without a connection, and whether the firewall blocks meanwhile, from
 * one snapshot of settings, registration and network. The status is found by rank: a missing
 * registration, then a switch that is off, then the network, and last the reason for which the
 * connection was ended. The firewall decision does not read that status but reuses the test for
 * trusted networks and the emergency gate, so a change to either of these affects both sides or
 * must be checked against both. Limits for portal logins and pauses between failed starts are
 * worked out separately.
 */
#include "actor_connection/policy.h"

#include "events/log.h"
#include "network_info/primary_kind.h"
#include "registration/registration.h"
#include "settings/global_configuration.h"
#include "settings/queries.h"

namespace actor_connection {

using namespace std::chrono_literals;
using namespace daemon_status;

namespace {

bool is_in_emergency(const settings::GlobalConfiguration& settings) {
  return settings.emergency_disconnect && settings.emergency_disconnect->disconnect;
}

std::optional<registration::RegistrationMissingReason> why_unregistered(
    const registration::RegistrationState& state, const DaemonStatus& current) {
  if (auto* missing = std::get_if<registration::Missing>(&state)) return missing->reason;
  if (!std::holds_alternative<registration::NewInProgress>(state)) return std::nullopt;
  // While a new registration is in progress, the reason already on display is kept, so the status
  // does not change midway. Manual deletion is the answer only if no such reason is shown.
  if (auto* unable = std::get_if<Unable>(&current)) {
    if (auto* missing = std::get_if<RegistrationMissing>(&unable->reason)) return missing->reason;
  }
  return registration::Invalidated{registration::RegistrationInvalidatedReason::ManualDeletion};
}

std::optional<DisconnectedReason> why_switched_off(const Situation& situation) {
  const auto& settings = *situation.settings;
  const settings::EndTime& pause = settings.unpause_time;
  // An override counts here only together with a pause, and then hides the emergency. With an
  // override but no pause, a locked emergency is the next candidate.
  if (situation.admin_override_until && !pause.is_none()) return DisabledByOverride{};
  if (settings.switch_locked && is_in_emergency(settings)) return EmergencyDisconnect{};
  // Must come before the test for any pause, since an indefinite one is not none either and would
  // be shown as Paused.
  if (pause.is_indefinite()) return Manual{};
  if (!pause.is_none()) return Paused{};
  return std::nullopt;
}

DisconnectedReason shown_as(ConnectionRuntimeFailure failure) {
  switch (failure) {
    case ConnectionRuntimeFailure::Dns:
      return InternalDNSError{};
    case ConnectionRuntimeFailure::Mtls:
      return InternalmTLSError{};
    case ConnectionRuntimeFailure::Tunnel:
    case ConnectionRuntimeFailure::VnetRejected:
      return InternalTunnelError{};
  }
  std::unreachable();
}

DaemonStatus convert_disconnect_reason_to_daemon_status(const DisconnectReason& reason) {
  switch (reason.kind) {
    case DisconnectReason::PolicyChanged: {
      LOG_INFO("Disconnecting due to policy change");
      SettingsChanged change{.current = reason.current, .previous = {}};
      // The previous settings may be null; the field then stays empty.
      if (reason.previous) change.previous = reason.previous;
      return Disconnected{std::move(change)};
    }
    case DisconnectReason::ConnectionRuntimeFailure:
      LOG_WARN("Disconnecting due to runtime connection failure").with("failure", reason.failure);
      return Disconnected{shown_as(reason.failure)};
    // The other kinds all appear as Manual, so the log line is where the real reason can still be
    // told apart.
    default:
      LOG_DEBUG("Disconnecting before reconnect").with("reason", reason);
      return Disconnected{Manual{}};
  }
}

}  // namespace

bool Situation::always_on() const { return settings::is_switched_on(*settings); }

bool Situation::has_primary_interface() const {
  return !network.v4_ifaces.empty() || !network.v6_ifaces.empty();
}

bool Situation::has_network() const { return has_primary_interface() || network.captive_network; }

// For PolicyChanged with previous settings, `current` is dereferenced, so it must be set as well.
std::string DisconnectReason::to_debug() const {
  switch (kind) {
    case PolicyChanged:
      return "PolicyChanged { diff: " +
             (previous ? settings::diff_string(*previous, *current)
                       : "previous settings unavailable") +
             " }";
    case ConnectionRuntimeFailure:
      return "ConnectionRuntimeFailure(" + record::to_debug(failure) + ")";
    case NetworkChanged:
      return "NetworkChanged";
    case ConnectivityChanged:
      return "ConnectivityChanged";
    case ReconnectRequested:
      return "ReconnectRequested";
    case PolicyAlignment:
      return "PolicyAlignment";
  }
  std::unreachable();
}

EmergencyGate emergency_gate(const Situation& situation) {
  if (!is_in_emergency(*situation.settings)) return EmergencyGate::Open;
  const auto& until = situation.admin_override_until;
  // The comparison is strict: an override that ends at this very instant no longer counts, and the
  // gate is Closed.
  return until && *until > async::continuous_now() ? EmergencyGate::Overridden
                                                   : EmergencyGate::Closed;
}

std::optional<DisconnectedReason> trusted_network_reason(const Situation& situation) {
  const auto& settings = *situation.settings;
  const auto& network = situation.network;
  // Wi-Fi is tested first, so it names the reason when both flags are set and the two address
  // families use different kinds of interface.
  if (settings.disable_for_wifi && has_primary_of_kind<machine::WiFi>(network))
    return DisabledForWiFi{};
  if (settings.disable_for_ethernet && has_primary_of_kind<machine::Ethernet>(network))
    return DisabledForEthernet{};
  if (network.is_trusted(settings.disable_for_networks)) return DisabledForNetwork{};
  return std::nullopt;
}

DaemonStatus disconnected_reason(const Situation& situation, const DaemonStatus& current,
                                 const std::optional<DisconnectReason>& fallback) {
  if (auto reason = why_unregistered(situation.registration, current))
    return Unable{RegistrationMissing{*reason}};
  if (auto reason = why_switched_off(situation)) return Disconnected{*reason};

  LOG_DEBUG("Determining disconnected reason from connectivity state")
      .with("network_info", situation.network.to_line())
      .with("power_status", situation.power_status)
      .with("fallback", fallback);
  // Without a network the trusted-network test is skipped, and the status is NoNetwork unless the
  // settings have just changed. A PolicyChanged fallback goes on to the conversion below, so that
  // change is reported even when offline.
  if (situation.has_network()) {
    if (auto reason = trusted_network_reason(situation)) return Disconnected{*reason};
  } else if (!fallback || fallback->kind != DisconnectReason::PolicyChanged) {
    return Unable{NoNetwork{}};
  }
  if (!fallback) return Disconnected{Manual{}};
  return convert_disconnect_reason_to_daemon_status(*fallback);
}

settings::EndTime captive_portal_fw_until(const registration::Registration& registration,
                                          const settings::GlobalConfiguration& settings,
                                          async::Instant first_seen) {
  return portal_login_until(
      std::holds_alternative<registration::VaylAccount::Team>(registration.config.account),
      settings, first_seen);
}

settings::EndTime portal_login_until(bool is_organizations,
                                     const settings::GlobalConfiguration& settings,
                                     async::Instant first_seen) {
  if (!is_organizations) return settings::EndTime::indefinitely();
  std::uint64_t seconds = settings.captive_portal.value_or(0);
  // Zero and an absent value both mean that an organization grants no time.
  if (seconds == 0) return {};
  // More would not fit the clock.
  constexpr std::uint64_t century = 100ULL * 365 * 24 * 3600;
  // Time already used is deducted: with a limit of 180 s and a portal first seen 60 s ago, 120 s
  // remain. The limit is capped before it becomes a signed duration; a century is 3,153,600,000 s.
  const async::Duration seen_for = async::now() - first_seen;
  return settings::EndTime::after(std::chrono::seconds(std::min(seconds, century)) - seen_for);
}

bool wants_base_firewall(const Situation& situation) {
  const auto& settings = *situation.settings;
  // A locked switch with a running override still calls for the firewall, even if the settings do
  // not count as switched on.
  bool shall_be_connected =
      situation.always_on() ||
      (settings.switch_locked && emergency_gate(situation) == EmergencyGate::Overridden);
  const auto& registration = situation.registration;
  // A registration that is still loading counts like a present one, so traffic is not let out
  // during the load. Once the load is overdue, this holds only with a locked switch.
  const bool waits =
      registration.is_loading() && (!registration.is_overdue() || settings.switch_locked);
  return has_tunnel(settings.operation_mode) && (registration.get_registration() || waits) &&
         shall_be_connected && !trusted_network_reason(situation);
}

bool lacks_extension(const ConnectionStartupFailure& failure) {
  return std::holds_alternative<PacketTunnelSetupRequired>(failure) ||
         std::holds_alternative<PacketTunnelAwaitingSystem>(failure) ||
         std::holds_alternative<PacketTunnelUnavailable>(failure);
}

// Somebody at the Mac has time to read what the extension needs before the daemon stands in for it.
async::Duration retry_delay(const ConnectionStartupFailure& failure) {
  // PacketTunnelUnavailable is left out on purpose of the longer pause: it lacks the extension
  // too, but is retried after 5 s.
  const bool is_for_people = std::holds_alternative<PacketTunnelSetupRequired>(failure) ||
                             std::holds_alternative<PacketTunnelAwaitingSystem>(failure);
  return is_for_people ? 30s : 5s;
}

}  // namespace actor_connection
