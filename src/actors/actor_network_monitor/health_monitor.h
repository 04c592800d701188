#pragma once

#include <deque>
#include <optional>
#include <string_view>

#include "async/time.h"
#include "daemon_status/daemon_status.h"
#include "settings/network_health.h"
#include "vayl_stats/masque_tunnel_stats.h"
#include "vayl_stats/vayl_stats.h"

namespace actor_network_monitor {

struct MonitorTunnelStats {
  std::uint32_t rtt_ms = 0;
  float estimated_loss = 0;  // 0.05 is 5 %; not a number where nothing was sent or received
  RECORD(MonitorTunnelStats);
};

// Judges the way to the edge by its round trips and losses, while there is a tunnel.
class NetworkHealthMonitor {
 public:
  using Verdict = daemon_status::NetworkHealthState;

  void set_thresholds(settings::NetworkHealthThresholds thresholds) { thresholds_ = thresholds; }
  void on_status(const daemon_status::DaemonStatus& status);

  // Each returns the verdict if it is the first one, or another than the last.
  std::optional<Verdict> on_masque_stats(const vayl_stats::MasqueTunnelStats& stats);
  std::optional<Verdict> on_connection_stats(const vayl_stats::TunnelConnectionStats& stats);

 private:
  enum class Tunnel : std::uint8_t { Unknown, Up, Down };
  struct Sample {
    async::Instant time;
    vayl_stats::MasqueTunnelStats stats;
  };

  std::optional<Verdict> judge(const MonitorTunnelStats& stats);
  void log_intervals() const;
  std::optional<MonitorTunnelStats> since(std::chrono::seconds ago) const;

  settings::NetworkHealthThresholds thresholds_;
  Tunnel tunnel_ = Tunnel::Unknown;  // the first samples may come before the first status
  std::deque<Sample> samples_;       // of five minutes, the newest first
  std::optional<Verdict> last_;
};

}  // namespace actor_network_monitor
