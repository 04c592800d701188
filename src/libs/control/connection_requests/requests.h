// Requests to the connection actor about the current connection. An answer is empty while there is
// no connection, or when its mode lacks the value. The status is in daemon_status/messages.h.

#pragma once

#include <optional>
#include <vector>

#include "bus/names.h"
#include "edge/connection_choices.h"
#include "edge/location.h"
#include "ip/network.h"
#include "settings/tunnel.h"
#include "vayl_ipc/answers.h"
#include "vayl_ipc/status.h"

namespace connection_requests {

// Shows that the actor's run loop still handles messages.
struct ConnectionActorHealth {
  static constexpr auto kind = bus::ActorRequest::ConnectionActorHealth;
  using Answer = void;
};

struct VaylConnectionInfo {
  std::optional<vayl_stats::VaylStats> stats;
  std::optional<edge::MetalInfo> metal_info;
  std::optional<ip::SocketAddress> peer_addr;
  settings::VaylTunnelProtocol tunnel_protocol{};
  edge::ConnectionDataPlane data_plane{};
};

struct GetVaylConnectionInfo {
  static constexpr auto kind = bus::ActorRequest::GetVaylConnectionInfo;
  using Answer = std::optional<VaylConnectionInfo>;
};

struct GetVaylStats {
  static constexpr auto kind = bus::ActorRequest::GetVaylStats;
  using Answer = std::optional<vayl_stats::VaylStats>;
};

struct GetVaylMetalInfo {
  static constexpr auto kind = bus::ActorRequest::GetVaylMetalInfo;
  using Answer = std::optional<edge::MetalInfo>;
};

// The destinations that stay outside the tunnel.
struct GetTunnelRoutes {
  static constexpr auto kind = bus::ActorRequest::GetTunnelRoutes;
  using Answer = std::optional<std::vector<ip::Network>>;
};

struct GetVaylDnsStats {
  static constexpr auto kind = bus::ActorRequest::GetVaylDnsStats;
  using Answer = std::optional<vayl_ipc::DnsStats>;
};

struct GetDefaultDnsFallbacks {
  static constexpr auto kind = bus::ActorRequest::GetDefaultDnsFallbacks;
  using Answer = std::optional<vayl_ipc::DefaultDnsFallbacks>;
};

// ---- Answered with what a client shall be told ----

// Answered when the new connection has been started, not when it is up.
struct Reconnect {
  static constexpr auto kind = bus::ActorRequest::Reconnect;
  using Answer = vayl_ipc::IpcStatus;
};

// The same, but forgets what earlier connections have learnt, so that any server of the edge can
// answer.
struct ReconnectFreshMetal {
  static constexpr auto kind = bus::ActorRequest::ReconnectFreshMetal;
  using Answer = vayl_ipc::IpcStatus;
};

// May take 30 seconds.
struct FlushConnectionLog {
  static constexpr auto kind = bus::ActorRequest::FlushConnectionLog;
  using Answer = vayl_ipc::IpcStatus;
};

struct EnableFrequentConnectionStats {
  static constexpr auto kind = bus::ActorRequest::EnableFrequentConnectionStats;
  using Answer = vayl_ipc::IpcStatus;
};

struct DisableFrequentConnectionStats {
  static constexpr auto kind = bus::ActorRequest::DisableFrequentConnectionStats;
  using Answer = vayl_ipc::IpcStatus;
};

}  // namespace connection_requests
