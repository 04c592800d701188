// Measurements that a running connection to the edge publishes to the daemon's actors.

#pragma once

#include "bus/names.h"
#include "vayl_stats/masque_tunnel_stats.h"
#include "vayl_stats/vayl_stats.h"

namespace vayl_stats {

// For the monitor of the network's health, every 15 seconds.
struct NetworkMonitorCommand {
  static constexpr auto kind = bus::ActorCommand::NetworkMonitor;
  TunnelConnectionStats stats;
};

// After each exchange of statistics with the edge.
struct MasqueTunnelStatsUpdated {
  static constexpr auto kind = bus::ActorUpdateName::MasqueTunnelStatsUpdated;
  MasqueTunnelStatsMessage message;
};

// Has the value that a gauge has now recorded in a histogram of the same component.
struct RecordIntoHistogramInfo {
  static constexpr auto kind = bus::ActorCommand::Statistics;
  std::string gauge_key;
  std::string histogram_key;
  std::string component;
};

// Has all statistics reported to the organisation now, not only with the next hour.
struct UploadStatistics {
  static constexpr auto kind = bus::ActorCommand::Statistics;
};

}  // namespace vayl_stats
