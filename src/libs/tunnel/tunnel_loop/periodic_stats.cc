/*
 * Keeps the times at which statistics are due. The loop sleeps until next_wakeup(), asks
 * take_due() what to do, which also moves the times on, and passes a snapshot to deliver().
 * Raising or lowering the rate changes the period of deliveries alone; the log keeps its own.
 */
#include "tunnel_loop/periodic_stats.h"

#include <algorithm>

#include "events/log.h"

namespace tunnel_loop {

namespace {

using namespace std::chrono_literals;

constexpr async::Duration steady_period = 120s;

// Keeps to the grid of periods when a call is a little late and starts anew from now when it is
// later than a whole period. With 120 s and a time due at 0, a call at 5 gives 120, and one at 300
// gives 420 instead of three calls in a row.
bool advance_if_due(async::Instant& next, async::Duration period, async::Instant now) {
  if (now < next) return false;
  next = next + period > now ? next + period : now + period;
  return true;
}

}  // namespace

StatsSchedule::StatsSchedule(std::optional<StatsSink> sink)
    : sink_(std::move(sink)),
      period_(steady_period),
      next_delivery_(sink_ ? async::now() : async::never),
      next_log_(async::now()) {}

async::Instant StatsSchedule::next_wakeup() const {
  // Times set to never drop out of the minimum, so without a sink and a raised rate only the log
  // wakes the loop.
  return std::min({next_log_, next_delivery_, frequent_until_});
}

StatsSchedule::Due StatsSchedule::take_due() {
  async::Instant now = async::now();
  // Comes first and leaves the other times as they are, so that the caller can lower the rate
  // before anything else is taken as due.
  if (now >= frequent_until_) {
    frequent_until_ = async::never;
    return {.frequent_window_ended = true};
  }
  return {.delivery = advance_if_due(next_delivery_, period_, now),
          .log = advance_if_due(next_log_, steady_period, now)};
}

void StatsSchedule::raise_delivery() {
  // Calling this again while raised starts the hour anew.
  frequent_until_ = async::after(1h);
  set_period(1s);
}

void StatsSchedule::lower_delivery() {
  frequent_until_ = async::never;
  set_period(steady_period);
}

void StatsSchedule::set_period(async::Duration period) {
  period_ = period;
  // Counts from now, so the first delivery at a new rate comes one period later. Without a sink
  // the time must stay at never.
  if (sink_) next_delivery_ = async::after(period);
}

void StatsSchedule::deliver(vayl_stats::VaylStats snapshot) {
  if (!sink_) return;
  async::TrySend outcome = sink_->try_send(std::move(snapshot));
  if (outcome == async::TrySend::sent) return;
  LOG_DEBUG("Dropped a stats snapshot")
      .with("dropped", outcome == async::TrySend::full
                           ? "the consumer is not draining them fast enough"
                           : "the consumer is gone");
}

void log_connection_stats(const vayl_stats::TunnelConnectionStats& stats) {
  const auto& tls = stats.tls_info;
  // Without TLS information these fields are logged as empty instead of being left out.
  auto of_tls = [&tls](auto member) { return tls ? std::optional(*tls.*member) : std::nullopt; };
  using vayl_stats::TlsInfo;
  LOG_DEBUG_TO("vayl-connection-stats", "")
      .with("stats_type", "tunnel")
      .with("protocol", stats.protocol)
      .with("time_since_handshake_ms", stats.time_since_handshake.value_or(0s) / 1ms)
      .with("bytes_sent", stats.bytes_sent)
      .with("bytes_received", stats.bytes_received)
      .with("estimated_loss_pct",
            stats.estimated_loss ? std::optional(*stats.estimated_loss * 100) : std::nullopt)
      .with("estimated_latency_ms", stats.estimated_latency_ms)
      .with("tls_version", of_tls(&TlsInfo::version))
      .with("tls_curve", of_tls(&TlsInfo::curve))
      .with("tls_cipher", of_tls(&TlsInfo::cipher))
      .with("post_quantum_enabled", of_tls(&TlsInfo::post_quantum_enabled))
      .with("tls_sni", tls ? tls->sni : std::nullopt);
}

}  // namespace tunnel_loop
