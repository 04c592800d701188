// Derives from the settings, the registration and the network whether the device may be connected,
// and which status it has while it is not. These functions neither wait nor change anything.

#pragma once

#include <optional>
#include <string>

#include "async/continuous_time.h"
#include "async/time.h"
#include "daemon_status/connection_failure.h"
#include "machine/power.h"
#include "network_info/network_info.h"
#include "registration/registration_state.h"
#include "settings/end_time.h"
#include "settings/receivers.h"

namespace actor_connection {

// The latest values that other actors have published.
struct Situation {
  settings::SharedConfiguration settings;
  registration::RegistrationState registration;
  network_info::NetworkInfo network;
  std::optional<async::ContinuousInstant> admin_override_until = {};
  std::optional<machine::PowerStatus> power_status = {};

  bool always_on() const;
  bool has_primary_interface() const;
  bool has_network() const;  // also one that is known only by its captive portal
};

// Why the actor ends a connection.
struct DisconnectReason {
  enum Kind : std::uint8_t {
    PolicyChanged,  // from `previous`, which may be null, to `current`
    ConnectionRuntimeFailure,
    NetworkChanged,
    ConnectivityChanged,
    ReconnectRequested,
    PolicyAlignment,
  };
  Kind kind;
  daemon_status::ConnectionRuntimeFailure failure = {};
  settings::SharedConfiguration previous = {};
  settings::SharedConfiguration current = {};

  std::string to_debug() const;
};

enum class EmergencyGate : std::uint8_t {
  Open,        // no emergency disconnect is in force
  Overridden,  // one is, but an administrator's override runs
  Closed,
};
EmergencyGate emergency_gate(const Situation& situation);

// Why the settings keep the device disconnected on this network, if they do.
std::optional<daemon_status::DisconnectedReason> trusted_network_reason(const Situation& situation);

// The status without a connection. `fallback` applies when there is no more important reason.
daemon_status::DaemonStatus disconnected_reason(const Situation& situation,
                                                const daemon_status::DaemonStatus& current,
                                                const std::optional<DisconnectReason>& fallback);

// Until when the firewall may be open for the login to a portal that was first seen at that time.
settings::EndTime captive_portal_fw_until(const registration::Registration& registration,
                                          const settings::GlobalConfiguration& settings,
                                          async::Instant first_seen = async::now());
// The same while the registration is still loading, and only its owner's kind is known.
settings::EndTime portal_login_until(bool is_organizations,
                                     const settings::GlobalConfiguration& settings,
                                     async::Instant first_seen);

// Whether the firewall blocks traffic while there is no tunnel.
bool wants_base_firewall(const Situation& situation);

// Whether the packet-tunnel extension could not start, which may need somebody's approval.
bool lacks_extension(const daemon_status::ConnectionStartupFailure& failure);

// The shortest pause between a failed start and the next. The pauses grow (recheck.h). A refused
// virtual network has delays of its own (virtual_network.h).
async::Duration retry_delay(const daemon_status::ConnectionStartupFailure& failure);

}  // namespace actor_connection
