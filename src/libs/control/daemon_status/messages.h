// The status on the bus. The connection actor sends the update and answers the requests.

#pragma once

#include "bus/names.h"
#include "daemon_status/daemon_status.h"

namespace daemon_status {

struct StatusChanged {
  static constexpr auto kind = bus::ActorUpdateName::StatusChanged;
  DaemonStatus status;
};

// An attempt to connect begins. This is the moment to refresh a registration that is due.
struct ConnectionInProgress {
  static constexpr auto kind = bus::ActorUpdateName::ConnectionInProgress;
};

// An attempt to connect has found a captive portal. Timeouts are longer on such networks.
struct CaptivePortalDetected {
  static constexpr auto kind = bus::ActorCommand::DynamicTimeouts;
};

// Ends the connection. `status` is published when it has ended.
struct Disconnect {
  static constexpr auto kind = bus::ActorCommand::Connection;
  std::variant<Disconnected, Unable> status;
};

// Ends the connection and makes a new one, unless there was none and none is wanted.
struct Reconnect {
  static constexpr auto kind = bus::ActorCommand::Connection;
};

// The same, but without a connection the status does not change until a new one starts.
struct Restart {
  static constexpr auto kind = bus::ActorCommand::Connection;
};

// Somebody wants the connection that the settings ask for. Without one, the next attempt begins
// now.
struct Connect {
  static constexpr auto kind = bus::ActorCommand::Connection;
};

// Tells the connection actor the network's health, which the status shows while connected.
struct NetworkHealthChanged {
  static constexpr auto kind = bus::ActorUpdateName::NetworkHealthChanged;
  NetworkHealthState state;
};

struct GetDaemonStatus {
  static constexpr auto kind = bus::ActorRequest::GetDaemonStatus;
  using Answer = DaemonStatus;
};

// The daemon is about to end: take the connection down, and undo what it did to the system.
struct GracefulConnectionShutdown {
  static constexpr auto kind = bus::ActorRequest::GracefulConnectionShutdown;
  using Answer = void;
};

}  // namespace daemon_status
