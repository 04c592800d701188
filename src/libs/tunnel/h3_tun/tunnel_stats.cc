/*
 * Reports the connection's socket figures to the edge at a varying pace, and logs them beside the
 * edge's own. A single loop waits for either the next due report or a switch of the frequent mode.
 * Each report reads the socket, sends the figures, and uses the answer to refresh the kept edge
 * figures, set the pace and publish both views. When the edge gives no usable answer, the last
 * kept figures are logged instead. A refusal that would repeat itself ends the sending but not the
 * logging, and a timeout closes the connection. A separate function condenses socket figures into
 * a summary of the connection.
 */
#include "h3_tun/tunnel_stats.h"

#include <utility>

#include "async/select.h"
#include "events/log.h"
#include "events/span.h"
#include "h3_tun/commands.h"
#include "h3_tun/report_cadence.h"
#include "h3_tun/stats_exchange.h"
#include "h3_tun/stats_line.h"

namespace h3_tun {
namespace {

using corvel_async::SocketStats;
using exolane_vayl_client::StatsFields;
using exolane_vayl_client::StatsResponse;
using vayl_stats::TunnelStatsInner;

// Covers the exchange with the edge only; reading the socket's figures beforehand is not counted
// in it.
constexpr async::Duration exchange_timeout = std::chrono::seconds(15);

// Used both for the report to the edge and for the published upstream half, so the two carry equal
// values when they come from the same snapshot.
TunnelStatsInner common_part(const SocketStats& stats) {
  return {.rtt_us = stats.rtt_us,
          .min_rtt_us = stats.min_rtt_us,
          .rtt_var_us = stats.rtt_var_us,
          .packets_sent = stats.packets_sent,
          .packets_recvd = stats.packets_recvd,
          .packets_lost = stats.packets_lost,
          .packets_retrans = stats.packets_retrans,
          .bytes_sent = stats.bytes_sent,
          .bytes_recvd = stats.bytes_recvd,
          .bytes_lost = stats.bytes_lost,
          .bytes_retrans = stats.bytes_retrans};
}

StatsFields fields_of(const SocketStats& client) {
  return {.common = common_part(client),
          .pmtu = client.pmtu,
          .max_rtt_us = client.max_rtt_us,
          .cwnd = client.cwnd,
          .delivery_rate = client.delivery_rate,
          .packets_lost_spurious = client.packets_lost_spurious};
}

// Lives in the frame of the reporting task, and its members are touched from that task's loop
// alone. State carries over from one report to the next: the pace, the last figures from the edge
// and whether the edge has refused for good.
class Reporter {
 public:
  explicit Reporter(StatsReporting inputs) : inputs_(std::move(inputs)) {}

  // Reports are awaited inside the loop, so two never overlap. A switch that comes during an
  // exchange is acted on only after that exchange has ended, at most 15 seconds after it began.
  async::Task<> run() {
    enum class Event : std::uint8_t { due, switched, ended };
    while (true) {
      // `changed()` yields false once the sender is gone, which is the one way this loop ends by
      // itself.
      Event event = co_await async::select(
          async::on(inputs_.frequent.changed(),
                    [](bool is_there) { return is_there ? Event::switched : Event::ended; }),
          async::on(cadence_.tick(), [] { return Event::due; }));
      if (event == Event::ended) co_return;
      if (event == Event::switched) on_switch(inputs_.frequent.latest());
      if (event == Event::due) co_await report();
    }
  }

 private:
  void on_switch(bool frequent) {
    LOG_DEBUG("{} frequent connection stats reporting interval",
              frequent ? "Enabling" : "Disabling");
    // A repeated `true` is passed on too, and has an effect: it starts the hour of frequent
    // reports anew.
    frequent ? cadence_.start_frequent() : cadence_.stop_frequent();
  }

  // One round. Apart from a failure to read the socket, each path through it writes exactly one
  // statistics line.
  async::Task<> report() {
    // Without local figures there is nothing to send or compare, so the round is dropped and the
    // next tick tries again.
    auto client = co_await get_socket_stats(inputs_.controller);
    if (!client) {
      LOG_WARN("Failed to collect local tunnel stats").with("err", events::debug(client.error()));
      co_return;
    }
    // Copied before the exchange, so that the logged counts belong to the same moment as `client`
    // and not to one up to 15 seconds later.
    const MasqueTunnelPacketStats packets = *inputs_.packets;
    // Local figures are still collected and logged at the old pace, but nothing is sent or
    // published any more.
    if (is_remote_disabled_) {
      LOG_WARN("Remote tunnel stats disabled; logging stale edge stats");
      co_return log_stats(last_edge_stats_, *client, packets);
    }
    auto answer = co_await async::timeout(
        exchange_timeout,
        report_tunnel_stats(fields_of(*client), http3::SendRequest(inputs_.controller)));
    // There are two layers of failure: the outer value is missing when time ran out, the inner one
    // holds an error when the exchange itself failed. Only the outer case closes the connection.
    if (!answer) {
      LOG_WARN("Timed out reporting tunnel stats").with("timeout", exchange_timeout);
      log_stats(last_edge_stats_, *client, packets);
      shut_down();
    } else if (!*answer) {
      on_failure(answer->error());
      log_stats(last_edge_stats_, *client, packets);
    } else {
      // Must come before the log call, which reads `last_edge_stats_` and would otherwise show the
      // previous answer's figures.
      on_answer(**answer, *client);
      log_stats(last_edge_stats_, *client, packets, (*answer)->extra_fields);
    }
  }

  void on_answer(const StatsResponse& answer, const SocketStats& client) {
    last_edge_stats_ = answer.stats;
    // The interval is handed over as the edge sent it. The cadence has to cope with extreme
    // values; the tests send 1ns and the largest duration, and the pace stays at 10 seconds.
    cadence_.set_edge_period(answer.interval);
    if (!inputs_.publish) return;
    inputs_.publish({.stats = {.upstream = common_part(client), .downstream = answer.stats.common},
                     .timestamp = async::now()});
  }

  void on_failure(const TunnelStatsError& failure) {
    if (failure.is_fatal()) {
      LOG_ERROR("Fatal error encountered. This connection will not report remote tunnel stats")
          .with("err", failure);
      is_remote_disabled_ = true;
    } else {
      LOG_WARN("Failed to report tunnel stats").with("err", failure);
    }
    LOG_WARN("Logging stale edge stats after remote tunnel stats failure");
  }

  // Asks the controller to close the connection and leaves the loop running; the task then ends
  // when it is dropped or the sender goes away. The reason text reaches the edge in the close. If
  // the command cannot be handed over, that is only logged.
  void shut_down() const {
    LOG_ERROR("Shutting down MASQUE connection after stats timeout");
    if (!inputs_.controller.close_connection({.reason = "h3-stats request timed out"})) {
      LOG_WARN("Failed to shut down MASQUE connection after stats timeout")
          .with("err", CommandFailure::not_sent);
    }
  }

  StatsReporting inputs_;
  ReportCadence cadence_;
  StatsFields last_edge_stats_;  // zeros until the edge has answered
  // Never reset, so a fatal refusal holds for the rest of this task, and a new connection starts
  // afresh.
  bool is_remote_disabled_ = false;
};

}  // namespace

async::Task<> run_tunnel_stats_reporting(StatsReporting inputs) {
  // Reads `scid` here because the next line moves `inputs` away.
  SPAN_DEBUG(span, "tunnel_stats_reporting_task").with("scid", inputs.scid);
  Reporter reporter(std::move(inputs));
  co_await reporter.run();
}

vayl_stats::TunnelConnectionStats connection_stats_of(const SocketStats& socket) {
  const std::uint64_t traffic = socket.bytes_sent + socket.bytes_recvd;
  // Rounds up to whole milliseconds: 12345 us gives 12 + 1 = 13, and 12000 us gives 12. Adding 999
  // before the division would overflow for the largest input.
  const std::int64_t latency_ms = socket.rtt_us / 1000 + (socket.rtt_us % 1000 > 0);
  // Loss is the share of lost bytes in the traffic of both directions: 10 lost with 30 sent and 10
  // received gives 10 / 40 = 0.25. Without traffic it is 0, since 0 / 0 would be NaN. A latency
  // that does not fit into 32 bits is left out rather than cut short.
  return {
      .protocol = vayl_stats::TunnelConnectionProtocol::Http3,
      .bytes_sent = socket.bytes_sent,
      .bytes_received = socket.bytes_recvd,
      .estimated_loss =
          traffic == 0 ? 0 : static_cast<float>(socket.bytes_lost) / static_cast<float>(traffic),
      .estimated_latency_ms = std::in_range<std::uint32_t>(latency_ms)
                                  ? std::optional(static_cast<std::uint32_t>(latency_ms))
                                  : std::nullopt};
}

}  // namespace h3_tun
