/*
 * Turns the daemon's statistics into the page's state, one sample per refresh. Each refresh makes
 * its calls together, tells the shared FrequentStats how old the tunnel is, rates the new sample
 * with the loss before it in mind, and publishes the whole state in a single set. A pause keeps
 * that state but drops what the next rates and loss comparison would start from.
 */
#include "connection_quality/diagnostics_keeper.h"

#include <algorithm>
#include <cmath>

#include "async/join.h"

namespace connection_quality {

using async::Task;
using std::chrono::seconds;

namespace {

constexpr auto refresh_period = seconds(2);
// Ticks 0, 5, 10 and so on read the network, which is about every ten seconds.
constexpr int ticks_per_network = 5;
constexpr auto sample_window = seconds(300);

template <class T>
std::optional<T> first_of(const std::vector<T>& values) {
  return values.empty() ? std::nullopt : std::optional(values.front());
}

}  // namespace

DiagnosticsKeeper::DiagnosticsKeeper(const ipc_manager::DaemonCalls& calls,
                                     FrequentStats& frequent_stats)
    : calls_(calls),
      frequent_stats_(frequent_stats),
      state_({.started_at = async::wall_now()}),
      refreshing_("connection quality", refresh_period, [this] { return refresh(); }) {}

void DiagnosticsKeeper::start() {
  frequent_stats_.start();
  refreshing_.start();
}

void DiagnosticsKeeper::pause() {
  // The destructor pauses too; after an earlier pause it must not stop the shared statistics
  // again.
  if (!refreshing_.is_running()) return;
  refreshing_.pause();
  frequent_stats_.stop();
  traffic_.forget();
  previous_loss_.reset();
}

Task<std::optional<DiagnosticsNetwork>> DiagnosticsKeeper::read_network(bool is_due) {
  // Between reads the last answer is carried on, so a failed read leaves the network empty until
  // the next due tick.
  if (!is_due) co_return state_->network;
  const auto reply = value_of(co_await calls_.get_network_info_ffi(), "network");
  if (!reply) co_return std::nullopt;
  DiagnosticsNetwork network{first_of(reply->info.v4_ifaces), first_of(reply->info.v6_ifaces), {}};
  for (const auto& server : reply->info.dns_servers)
    network.dns_servers.push_back(server.address.to_text());
  co_return network;
}

Task<> DiagnosticsKeeper::refresh() {
  const bool is_network_due = tick_++ % ticks_per_network == 0;
  auto [stats_answer, dns_answer, network] = co_await async::join(
      calls_.get_vayl_stats(), calls_.get_vayl_dns_stats(), read_network(is_network_due));
  auto stats = value_of(std::move(stats_answer), "statistics");
  // An answer with the tunnel off counts as no statistics from here on.
  if (stats && !stats->vayl_is_on) stats.reset();
  co_await frequent_stats_.follow_tunnel(stats ? std::optional(stats->time_since_handshake)
                                               : std::nullopt);

  const DiagnosticsSample sample = sample_of(stats);
  // Needs two known readings in a row: 0% then 2% is a rise, 2% then 2% is not.
  const bool is_loss_rising =
      sample.loss_percent && previous_loss_ && *previous_loss_ < *sample.loss_percent;
  previous_loss_ = sample.loss_percent;

  DiagnosticsState next = *state_;
  std::erase_if(next.samples, [&](const DiagnosticsSample& old) {
    return old.time <= sample.time - sample_window;
  });
  next.samples.push_back(sample);
  if (!sample.speed_test_running) {
    const Health health = rate(sample, stats.has_value(), is_loss_rising);
    history_.add(health);
    next.health_history = history_.entries();
    next.ticks.ok += health == Health::ok;
    next.ticks.down += health == Health::down;
    // Degraded ticks are what remains of rated after ok and down. Info enters the history but none
    // of the counts.
    next.ticks.rated += health != Health::info;
  }
  next.dns_stats = dns_.add(value_of(std::move(dns_answer), "DNS statistics"), sample.time);
  next.stats = std::move(stats);
  next.network = std::move(network);
  state_.set(std::move(next));
}

// The daemon writes what it does not know as a negative number.
DiagnosticsSample DiagnosticsKeeper::sample_of(const std::optional<vayl_stats::VaylStats>& stats) {
  DiagnosticsSample sample{.time = async::now(), .speed_test_running = speed_test_running_};
  if (!stats) {
    // The next tunnel must not be measured against the counters of this one.
    traffic_.forget();
    return sample;
  }
  const TrafficRates rates = traffic_.measure(static_cast<double>(stats->bytes_received),
                                              static_cast<double>(stats->bytes_sent), sample.time);
  sample.receive_rate = rates.receive;
  sample.send_rate = rates.send;
  if (stats->estimated_latency_ms >= 0) sample.latency_ms = stats->estimated_latency_ms;
  // The estimate is a fraction: 0.02 becomes 2%. NaN and infinity are dropped like negative
  // values.
  if (std::isfinite(stats->estimated_loss) && stats->estimated_loss >= 0)
    sample.loss_percent = stats->estimated_loss * 100.0;
  return sample;
}

// A loss that stays as it was is an estimate that nothing has corrected yet.
Health DiagnosticsKeeper::rate(const DiagnosticsSample& sample, bool has_stats,
                               bool is_loss_rising) const {
  if (!has_stats) return Health::info;
  Health worst = Health::ok;
  // Without a known latency the rating stays ok. Info must not get in here, because it ranks above
  // ok in the max below.
  if (sample.latency_ms) worst = latency_health(sample.latency_ms);
  if (is_loss_rising) worst = std::max(worst, loss_health(sample.loss_percent));
  return worst;
}

}  // namespace connection_quality
