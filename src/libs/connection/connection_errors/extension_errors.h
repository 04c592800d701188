// Why the packet-tunnel extension could not start a tunnel.

#pragma once

#include <cstdint>
#include <string>

#include "daemon_status/unable_reason.h"

namespace connection_errors {

struct PacketTunnelStartFailure {
  enum Kind : std::uint8_t { SetupRequired, AwaitingSystem, Failed };
  Kind kind = Failed;
  // Read for SetupRequired only.
  daemon_status::PacketTunnelSetup setup{};  // that is required

  std::string to_debug() const;
  // Compares setup for the other kinds too, so two Failed values are equal only if their unused
  // setup is the same.
  bool operator==(const PacketTunnelStartFailure&) const = default;
};

struct NetworkExtensionConnectError {
  enum Kind : std::uint8_t {
    EdgeConnectTimedOut,
    DeadlineElapsed,
    PacketTunnelCannotStart,
    EdgeConnectFailed,
    DataPlaneSetupFailed,
    TunnelInterfaceMissing,
    ProviderDisconnected,
    Unreachable,
    InvalidConnectPayload,
    VnetRejected,
  };
  Kind kind = Unreachable;
  // Read for PacketTunnelCannotStart only; otherwise it keeps its default.
  PacketTunnelStartFailure failure = {};  // why it cannot start

  bool is_timeout() const { return kind == EdgeConnectTimedOut || kind == DeadlineElapsed; }
  // No kind is both this and a timeout. EdgeConnectFailed, TunnelInterfaceMissing,
  // ProviderDisconnected and Unreachable are neither.
  bool is_unrecoverable() const {
    return kind == PacketTunnelCannotStart || kind == DataPlaneSetupFailed ||
           kind == InvalidConnectPayload || kind == VnetRejected;
  }
  std::string to_debug() const;
};

struct NetworkExtensionStartupError {
  enum Kind : std::uint8_t { Connect, InvalidConnectPayload, DataPlaneLost };
  // Has no default, unlike the kinds above, so whoever builds the error has to name it.
  Kind kind;
  NetworkExtensionConnectError connect = {};  // of the first

  std::string to_debug() const;
};

}  // namespace connection_errors
