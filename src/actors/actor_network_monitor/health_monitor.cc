/*
 * Turns tunnel counters into a verdict of healthy or degraded and returns it only when it differs
 * in kind from the last one. MASQUE samples are kept for five minutes, newest first: each is
 * judged by its difference from the one before, and the longer spans serve only the log. Figures
 * of other protocols go straight to judge, which shares last_ between both sources. on_status
 * decides whether samples count at all and when the history starts anew.
 */
#include "actor_network_monitor/health_monitor.h"

#include <limits>

#include "events/log.h"
#include "record/describe.h"

namespace actor_network_monitor {

using namespace std::chrono_literals;
using daemon_status::NetworkDegraded;
using daemon_status::NetworkHealthy;
using vayl_stats::MasqueTunnelStats;

DESCRIBE_RECORD(MonitorTunnelStats) {
  record.field("rtt_ms", rtt_ms);
  record.field("estimated_loss", estimated_loss);
}

namespace {

// As long as the longest span that log_intervals reports.
constexpr auto history = 300s;

std::chrono::seconds age(async::Instant now, async::Instant time) {
  return std::chrono::duration_cast<std::chrono::seconds>(now - time);
}

MonitorTunnelStats measured(const MasqueTunnelStats& stats) {
  const auto& upstream = stats.upstream;
  // The division truncates, so 249'999 us counts as 249 ms. A time that does not fit 32 bits is
  // reported as 0 and so cannot look like high latency.
  const std::int64_t rtt_ms = upstream.rtt_us / 1000;
  const bool fits = rtt_ms >= 0 && rtt_ms <= std::numeric_limits<std::uint32_t>::max();
  // Loss is a share of the bytes in both directions: 50 lost of 1000 gives 0.05. With no traffic,
  // 0 / 0 is not a number, which fails the comparison in judge and so does not count as loss.
  const auto all = static_cast<double>(upstream.bytes_sent + upstream.bytes_recvd);
  return {fits ? static_cast<std::uint32_t>(rtt_ms) : 0,
          static_cast<float>(static_cast<double>(upstream.bytes_lost) / all)};
}

}  // namespace

// A verdict is published with the status, so a status that says Connected once more is no new
// connection: starting anew then would have each sample judged, and published, as the first.
void NetworkHealthMonitor::on_status(const daemon_status::DaemonStatus& status) {
  const bool is_up = std::holds_alternative<daemon_status::Connected>(status);
  if (!is_up && !std::holds_alternative<daemon_status::Disconnected>(status)) {
    // Up turns to Unknown so that the next Connected differs from it and clears the history. Down
    // stays Down, so samples are refused until the tunnel is connected.
    if (tunnel_ == Tunnel::Up) tunnel_ = Tunnel::Unknown;
    return;
  }
  const Tunnel next = is_up ? Tunnel::Up : Tunnel::Down;
  if (tunnel_ == next) return;
  tunnel_ = next;
  samples_.clear();
  last_.reset();
}

auto NetworkHealthMonitor::on_masque_stats(const MasqueTunnelStats& stats)
    -> std::optional<Verdict> {
  if (tunnel_ == Tunnel::Down) return std::nullopt;
  const async::Instant now = async::now();
  samples_.push_front({now, stats});
  while (age(now, samples_.back().time) > history) samples_.pop_back();
  log_intervals();
  // The first sample has no predecessor and is judged by its totals.
  return judge(measured(samples_.size() < 2 ? stats : stats.diff(samples_[1].stats)));
}

auto NetworkHealthMonitor::on_connection_stats(const vayl_stats::TunnelConnectionStats& stats)
    -> std::optional<Verdict> {
  using vayl_stats::TunnelConnectionProtocol;
  // Http3 is left to on_masque_stats. A missing latency or loss counts as 0.
  if (tunnel_ == Tunnel::Down || stats.protocol == TunnelConnectionProtocol::Http3)
    return std::nullopt;
  return judge({stats.estimated_latency_ms.value_or(0), stats.estimated_loss.value_or(0)});
}

auto NetworkHealthMonitor::judge(const MonitorTunnelStats& stats) -> std::optional<Verdict> {
  // Either limit suffices, and reaching it is enough: with a limit of 250 ms, 250 is degraded and
  // 249 is not.
  const bool is_degraded = stats.estimated_loss >= static_cast<float>(thresholds_.loss_rate) ||
                           stats.rtt_ms >= thresholds_.latency_ms;
  Verdict verdict = is_degraded ? Verdict(NetworkDegraded{stats.estimated_loss * 100, stats.rtt_ms})
                                : Verdict(NetworkHealthy());
  const auto before = std::exchange(last_, verdict);
  // Compares only the kind of verdict, so a degraded network that gets worse is not reported
  // again.
  if (before && before->index() == verdict.index()) return std::nullopt;
  LOG_DEBUG("Notifying network health state changed")
      .with("last_health_state", before)
      .with("new_health_state", verdict);
  return verdict;
}

// ---- The statistics log ----

void NetworkHealthMonitor::log_intervals() const {
  std::vector<std::pair<std::string, MonitorTunnelStats>> intervals;
  constexpr std::pair<const char*, std::chrono::seconds> windows[] = {
      {"15s", 15s}, {"1m", 1min}, {"2m", 2min}, {"5m", 5min}};
  for (const auto& [name, window] : windows) {
    if (auto stats = since(window)) {
      intervals.emplace_back(name, *stats);
    } else if (samples_.size() == 1 && window == 15s) {
      intervals.emplace_back(name, measured(samples_.front().stats));
    }
  }
  LOG_DEBUG_TO("vayl-network-health-stats", "Network health stats")
      .with("interval_stats", record::to_debug(intervals));
}

std::optional<MonitorTunnelStats> NetworkHealthMonitor::since(std::chrono::seconds ago) const {
  constexpr auto tolerance = 5s;
  const auto& newest = samples_.front();
  // Takes the youngest sample within the tolerance: for 15 s, ages from 10 to 20 s fit, and with a
  // sample each second the one 10 s old is used. The caller must have stored a sample first, since
  // front() needs one.
  for (const Sample& sample : samples_) {
    const auto old = age(newest.time, sample.time);
    if (old >= ago - tolerance && old <= ago + tolerance)
      return measured(newest.stats.diff(sample.stats));
  }
  return std::nullopt;
}

}  // namespace actor_network_monitor
