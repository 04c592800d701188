// The status on the bus. The connection actor sends the update and answers the requests.

#pragma once

#include "bus/names.h"
#include "daemon_status/daemon_status.h"

namespace daemon_status {

struct StatusChanged {
  static constexpr auto kind = bus::ActorUpdateName::StatusChanged;
  DaemonStatus status;
};

// An attempt to connect begins. A registration that is due is fetched again meanwhile.
struct ConnectionInProgress {
  static constexpr auto kind = bus::ActorUpdateName::ConnectionInProgress;
};

// An attempt to connect has found a portal. Such networks are given more time.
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

// The same, but where there is no connection the status stays as it is until one is begun.
struct Restart {
  static constexpr auto kind = bus::ActorCommand::Connection;
};

// To the connection actor, which shows it in the status while it is connected.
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
