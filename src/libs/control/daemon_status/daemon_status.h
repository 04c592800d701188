#pragma once

#include <optional>
#include <string>
#include <variant>

#include "daemon_status/connection_stage.h"
#include "daemon_status/disconnected_reason.h"
#include "daemon_status/unable_reason.h"
#include "ip/address.h"

// The state of the daemon's connection, as actors and clients see it, with a text for people.
namespace daemon_status {

struct NetworkHealthy {};
struct NetworkDegraded {
  float loss_percent = 0;
  std::uint32_t rtt_ms = 0;
  RECORD(NetworkDegraded);
};

struct NetworkHealthState : std::variant<NetworkHealthy, NetworkDegraded> {
  using variant::variant;
  UNION(NetworkHealthState);

  std::string to_text() const;
};

// The details of a status without its kind, for callers that show them separately.
struct StatusReason
    : std::variant<DisconnectedReason, UnableReason, ConnectionStage, NetworkHealthState> {
  using variant::variant;
  UNION(StatusReason);

  std::string to_text() const;
};

struct Disconnected {
  DisconnectedReason reason;
};
struct Connecting {
  ConnectionStage stage;
};
struct Connected {
  NetworkHealthState network_health;
  std::optional<ip::Address> edge_connection_source_ip;
  RECORD(Connected);
};
struct Unable {
  UnableReason reason;
};

struct DaemonStatus : std::variant<Disconnected, Connecting, Connected, Unable> {
  using variant::variant;
  UNION(DaemonStatus);

  StatusReason reason() const;
  std::string reportable_str() const;  // for the device-state report: "Paused", "Connected"
  std::string to_text() const;
};

}  // namespace daemon_status
