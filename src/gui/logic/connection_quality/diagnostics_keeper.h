#pragma once

#include <string>
#include <vector>

#include "connection_quality/frequent_stats.h"
#include "connection_quality/health.h"
#include "connection_quality/polling.h"
#include "connection_quality/traffic.h"
#include "ipc_manager/calls.h"
#include "network_info/network_info.h"
#include "state/state.h"
#include "vayl_stats/vayl_stats.h"

namespace connection_quality {

// The tunnel at one moment.
struct DiagnosticsSample {
  async::Instant time;
  std::optional<double> latency_ms;
  std::optional<double> loss_percent;
  double receive_rate = 0;  // bytes per second
  double send_rate = 0;
  bool speed_test_running = false;  // such samples are shown, and not rated
  bool operator==(const DiagnosticsSample&) const = default;
};

struct DiagnosticsNetwork {
  std::optional<network_info::Interface> ipv4, ipv6;  // the primary ones
  std::vector<std::string> dns_servers;
  bool operator==(const DiagnosticsNetwork&) const = default;

  const network_info::Interface* primary() const { return ipv4 ? &*ipv4 : ipv6 ? &*ipv6 : nullptr; }
};

struct DiagnosticsState {
  timing::WallTime started_at;
  std::vector<DiagnosticsSample> samples;  // of the last five minutes, oldest first
  std::vector<Health> health_history;
  TickCounts ticks;
  std::optional<vayl_stats::VaylStats> stats;   // while there is a tunnel
  std::optional<vayl_ipc::DnsStats> dns_stats;  // of the last 30 seconds
  std::optional<DiagnosticsNetwork> network;
  bool operator==(const DiagnosticsState&) const = default;
};

// Follows the quality of the tunnel, every two seconds while it is started.
class DiagnosticsKeeper {
 public:
  // The arguments must outlive this object.
  DiagnosticsKeeper(const ipc_manager::DaemonCalls& calls, FrequentStats& frequent_stats);
  ~DiagnosticsKeeper() { pause(); }

  const state::State<DiagnosticsState>& state() const { return state_; }

  void start();
  void pause();
  void set_speed_test_running(bool running) { speed_test_running_ = running; }

 private:
  async::Task<> refresh();
  async::Task<std::optional<DiagnosticsNetwork>> read_network(bool is_due);
  DiagnosticsSample sample_of(const std::optional<vayl_stats::VaylStats>& stats);
  Health rate(const DiagnosticsSample& sample, bool has_stats, bool is_loss_rising) const;

  const ipc_manager::DaemonCalls& calls_;
  FrequentStats& frequent_stats_;
  state::State<DiagnosticsState> state_;
  HealthHistory history_;
  TrafficMeter traffic_;
  DnsWindow dns_;
  std::optional<double> previous_loss_;
  bool speed_test_running_ = false;
  int tick_ = 0;
  Polling refreshing_;
};

}  // namespace connection_quality
