// The task that compares the device's view of a connection with the edge's.

#pragma once

#include <functional>

#include "async/task.h"
#include "async/watch.h"
#include "corvel_async/h3_controller.h"
#include "vayl_stats/masque_tunnel_stats.h"
#include "vayl_stats/vayl_stats.h"

namespace h3_tun {

// Counted on the tunnel's thread.
struct MasqueTunnelPacketStats {
  std::uint64_t sent = 0;
  std::uint64_t received = 0;
};

struct StatsReporting {
  corvel_async::H3Controller controller;
  std::string scid;
  const MasqueTunnelPacketStats* packets;  // outlives the task
  async::WatchReceiver<bool> frequent;     // each write counts, also of the same value
  std::function<void(vayl_stats::MasqueTunnelStatsMessage)> publish;  // may be empty
};

// Runs until it is dropped or the sender of `frequent` is gone. A report that the edge leaves
// unanswered for 15 seconds closes the connection; no other failure does.
async::Task<> run_tunnel_stats_reporting(StatsReporting inputs);

// Fills everything except the connection's age and the values from its handshake.
vayl_stats::TunnelConnectionStats connection_stats_of(const corvel_async::SocketStats& socket);

}  // namespace h3_tun
