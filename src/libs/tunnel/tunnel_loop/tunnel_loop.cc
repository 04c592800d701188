/*
 * Runs one tunnel from start to end. run() alternates between carry(), which moves packets and
 * attends to everything else until something stops, and a reconnect of the connection. Timers,
 * requests, DNS answers and checks all pass through attend_once(), one event at a time. An error
 * returned by one of its handlers ends the tunnel without a reconnect, so handlers only log what
 * the tunnel can survive.
 */
#include "tunnel_loop/tunnel_loop.h"

#include "async/join.h"
#include "async/select.h"
#include "error/try.h"
#include "events/log.h"
#include "events/span.h"
#include "tunnel_loop/connection_log.h"
#include "tunnel_loop/path_mtu.h"

namespace tunnel_loop {

namespace {

using namespace std::chrono_literals;
using async::on;
using async::Task;
using tunnel_protocol::Result;
using Failure = tunnel_protocol::TunnelConnectionError;

// Once the receiver has been reset there is nothing to receive, and the empty optional leaves that
// arm of the select without a task.
template <class T>
auto receive_from(std::optional<async::Receiver<T>>& receiver) {
  return receiver ? std::optional(receiver->receive()) : std::nullopt;
}

// One task does three things side by side, so that none waits for another: packets to the edge,
// packets from it, and all that is not packets. When one of them stops, all do; after a reconnect
// they begin anew on the new protocol. Meanwhile the device is not read, and keeps its packets.
class TunnelLoop {
 public:
  explicit TunnelLoop(TunnelLoopInputs inputs);
  Task<Failure> run();

 private:
  struct Stop {
    // Must be set whenever may_reconnect is false, because run() then returns it.
    std::optional<Failure> error;  // none: the protocol's driver has ended
    bool may_reconnect = false;
  };

  tunnel_protocol::TunnelProtocol& protocol() { return connection_->protocol(); }

  Task<Stop> carry();
  Task<Failure> attend();
  Task<Result<>> attend_once();

  Task<Result<>> on_path_mtu_due();
  Task<Result<>> on_stats_due();
  Task<Result<>> on_network_monitor_due();
  Result<> on_dns_answer(std::optional<DnsChannelResponse> answer);
  Task<Result<>> on_message(std::optional<ConnectionMessage> message);
  Result<> on_connection_changed();
  Task<Result<>> on_check_finished(std::expected<Result<>, async::TaskFailure> outcome);

  Task<> answer(message::Stats request);
  Task<> answer(message::EnableConnectionLog request);
  Task<> answer(message::DisableConnectionLog request);
  Task<> answer(message::FlushConnectionLog request);
  Task<> answer(message::EnableFrequentConnectionStats request);
  Task<> answer(message::DisableFrequentConnectionStats request);

  void leave_frequent_stats();
  vayl_stats::VaylStats snapshot_of(vayl_stats::TunnelConnectionStats stats);

  PacketPump pump_;  // outlives the protocol, which may know it as its sink
  std::unique_ptr<LoopConnection> connection_;
  std::optional<async::Receiver<ConnectionMessage>> messages_;      // until closed
  std::optional<async::Receiver<DnsChannelResponse>> dns_answers_;  // the same
  TunnelObservers observers_;
  InsideTunnelCheckConfig check_config_;
  StatsSchedule schedule_;
  // Declared after pump_, from whose context it is built.
  MtuFollower mtu_;
  std::optional<async::Interval> protocol_timer_, path_mtu_timer_;
  async::Interval network_monitor_timer_{15s, async::MissedTicks::delay};
  async::TaskHandle<Result<>> check_;
};

TunnelLoop::TunnelLoop(TunnelLoopInputs inputs)
    : pump_(std::move(inputs.device), std::move(inputs.context)),
      connection_(std::move(inputs.connection)),
      messages_(std::move(inputs.messages)),
      dns_answers_(std::move(inputs.dns_answers)),
      observers_(std::move(inputs.observers)),
      check_config_(std::move(inputs.check)),
      schedule_(std::move(inputs.stats_sink)),
      mtu_(pump_.context().mtu, pump_.context().edge_peer_addr) {
  // The period is read once, from the first protocol, and the timer keeps running across
  // reconnects.
  if (auto period = protocol().tick_period())
    protocol_timer_.emplace(*period, async::MissedTicks::delay);
  if (connection_->discovers_path_mtu()) {
    path_mtu_timer_.emplace(1s);
    // Until the first report, TCP handshakes are held to the segment size of the least MTU.
    pump_.set_path_known(false);
  }
}

Task<Failure> TunnelLoop::run() {
  LOG_DEBUG("Starting tunnel loop for connection").with("con_id", protocol().connection_id());
  while (true) {
    // When this returns, all the tasks that used the protocol have been dropped, so the reconnect
    // may replace it.
    Stop stop = co_await carry();
    if (!stop.may_reconnect) co_return *std::move(stop.error);
    auto reconnected = co_await connection_->maybe_reconnect_inner(std::move(stop.error));
    if (!reconnected) co_return std::move(reconnected).error();
    // The rate was set on the protocol that is gone, while the schedule outlives it and still
    // knows that the hour is running.
    if (schedule_.is_raised()) protocol().enable_frequent_connection_stats();
  }
}

// A driver that has ended comes first: what else fails then is only its consequence.
Task<TunnelLoop::Stop> TunnelLoop::carry() {
  // Device errors, failed sends and errors from attend() end the tunnel. Only a failure to receive
  // is asked whether a reconnect may help.
  auto fatal = [](Failure error) { return Stop{std::move(error), false}; };
  auto of_receiving = [](Failure error) { return Stop{error, error.may_reconnect()}; };
  co_return co_await async::select(
      on(connection_->driver_finished(), [] { return Stop{std::nullopt, true}; }),
      on(protocol().receive(&pump_), of_receiving), on(pump_.device_to_edge(&protocol()), fatal),
      on(pump_.writing_failed(), fatal), on(attend(), fatal));
}

// Returns only with a failure; a handler that succeeds leads to the next wait.
Task<Failure> TunnelLoop::attend() {
  while (true) {
    if (auto outcome = co_await attend_once(); !outcome) co_return std::move(outcome).error();
  }
}

// Waits for one event and finishes its handler before the next wait, so handlers do not overlap.
// Packets keep moving while a handler waits, as they have their own arms in carry(). The fair
// choice keeps an arm that is often ready from starving the rest.
Task<Result<>> TunnelLoop::attend_once() {
  co_return co_await async::select_fair(
      on(async::tick(protocol_timer_), [this](auto) { return protocol().tick(); }),
      on(async::tick(path_mtu_timer_), [this](auto) { return on_path_mtu_due(); }),
      on(async::sleep_until(schedule_.next_wakeup()), [this] { return on_stats_due(); }),
      on(network_monitor_timer_.tick(), [this](auto) { return on_network_monitor_due(); }),
      on(receive_from(dns_answers_),
         [this](auto answer) { return on_dns_answer(std::move(answer)); }),
      on(receive_from(messages_), [this](auto message) { return on_message(std::move(message)); }),
      on(check_config_.connection_changed->notified(), [this] { return on_connection_changed(); }),
      on(check_.wait(), [this](auto outcome) { return on_check_finished(std::move(outcome)); }));
}

Task<Result<>> TunnelLoop::on_path_mtu_due() {
  auto path_mtu = co_await protocol().pmtu();
  // The protocol may not know the path yet. Handshakes then stay limited, and the timer asks again
  // a second later.
  if (!path_mtu) co_return {};
  pump_.set_path_known(true);
  // An IPv6 path that is too small comes back as an error here and ends the tunnel.
  auto state = CO_TRY(mtu_.on_path_mtu(*path_mtu, *connection_, pump_.device()));
  if (state && observers_.on_mtu_state) observers_.on_mtu_state(*state);
  co_return {};
}

// ---- Statistics ----

vayl_stats::VaylStats TunnelLoop::snapshot_of(vayl_stats::TunnelConnectionStats stats) {
  return vayl_stats::VaylStats::of(pump_.context().edge_peer_addr, std::move(stats),
                                   protocol().metal_info());
}

// Protocol and schedule change together: if only one did, the protocol would go on gathering for a
// rate that no longer applies, or the reverse.
void TunnelLoop::leave_frequent_stats() {
  protocol().disable_frequent_connection_stats();
  schedule_.lower_delivery();
}

Task<Result<>> TunnelLoop::on_stats_due() {
  // Moves the due times on before the statistics are collected, so a failed collection is not
  // repeated until the next period.
  StatsSchedule::Due due = schedule_.take_due();
  if (due.frequent_window_ended) {
    LOG_DEBUG("Frequent stats window expired, returning to the steady-state stats cadence");
    leave_frequent_stats();
    co_return {};
  }
  auto stats = co_await protocol().stats();
  if (!stats)
    LOG_WARN("Failed to collect periodic stats from the tunnel connection")
        .with("err", stats.error());
  if (due.log && stats) log_connection_stats(*stats);
  if (due.log) LOG_DEBUG("Tunnel loop statistics").with("stats", pump_.stats());
  // Comes after the log line because it moves the statistics away.
  if (due.delivery && stats) schedule_.deliver(snapshot_of(*std::move(stats)));
  co_return {};
}

// Failing to collect is only logged, so this does not end the tunnel.
Task<Result<>> TunnelLoop::on_network_monitor_due() {
  auto stats = co_await protocol().stats();
  if (!stats) {
    LOG_WARN("Failed to collect periodic network monitor stats from the tunnel connection")
        .with("err", stats.error());
  } else if (observers_.network_monitor) {
    observers_.network_monitor(*std::move(stats));
  }
  co_return {};
}

// ---- What others send ----

Result<> TunnelLoop::on_dns_answer(std::optional<DnsChannelResponse> answer) {
  if (answer) {
    pump_.inject(*answer);
  } else {
    // A closed channel would be ready in every round and keep the loop spinning, so it is no
    // longer waited on.
    dns_answers_.reset();
  }
  return {};
}

Task<Result<>> TunnelLoop::on_message(std::optional<ConnectionMessage> message) {
  if (message) {
    // The type held by the variant picks the overload of answer(). The request is moved into that
    // coroutine, which owns the reply sender until it has answered.
    co_await std::visit([this](auto& request) { return answer(std::move(request)); }, *message);
  } else {
    // The owner has closed its end. The tunnel goes on without it.
    messages_.reset();
  }
  co_return {};
}

Task<> TunnelLoop::answer(message::Stats request) {
  auto stats = co_await protocol().stats();
  // An empty reply tells the requester that the collection failed. Statistics are copied here,
  // since the error check below still looks at the result.
  request.reply.send(stats ? std::optional(snapshot_of(*stats)) : std::nullopt);
  if (!stats)
    LOG_WARN("Failed to collect on-demand stats from the tunnel connection")
        .with("err", stats.error());
}

Task<> TunnelLoop::answer(message::EnableConnectionLog request) {
  request.reply.send(co_await enable_connection_log(connection_.get()));
}

Task<> TunnelLoop::answer(message::DisableConnectionLog request) {
  request.reply.send(co_await disable_connection_log(connection_.get()));
}

Task<> TunnelLoop::answer(message::FlushConnectionLog request) {
  request.reply.send(co_await protocol().flush_connection_logging());
}

Task<> TunnelLoop::answer(message::EnableFrequentConnectionStats request) {
  protocol().enable_frequent_connection_stats();
  // A repeated request restarts the hour.
  schedule_.raise_delivery();
  request.reply.send({});
  co_return;
}

Task<> TunnelLoop::answer(message::DisableFrequentConnectionStats request) {
  leave_frequent_stats();
  request.reply.send({});
  co_return;
}

// ---- The check after a change ----

Result<> TunnelLoop::on_connection_changed() {
  // Replaces the handle of a check that may still be running, so only the outcome for the newest
  // connection is waited for.
  check_ = check_config_.spawn_check(pump_.context().check_addrs);
  return {};
}

Task<Result<>> TunnelLoop::on_check_finished(std::expected<Result<>, async::TaskFailure> outcome) {
  // The handle is cleared so that the finished task is not reported again in the next round.
  check_ = {};
  // The outcome may be that of a connection which is gone already.
  if (co_await async::poll_once(check_config_.connection_changed->notified()))
    co_return on_connection_changed();

  if (!outcome) LOG_ERROR("Inside-tunnel check task did not complete").with("err", outcome.error());
  // The outer result tells whether the task ran to its end, the inner one what it found. A task
  // that did not finish counts as a failed check.
  Result<> verdict = outcome.value_or(std::unexpected(Failure{Failure::InsideTunnelCheckFailed}));
  if (verdict) {
    LOG_INFO("Inside-tunnel check passed after the connection changed")
        .with("con_id", protocol().connection_id())
        .with("metal", protocol().metal_info())
        .with("inner_reconnect_count", connection_->inner_reconnect_count());
  } else {
    LOG_WARN("Inside-tunnel check failed after the connection changed, ending the tunnel")
        .with("con_id", protocol().connection_id())
        .with("metal", protocol().metal_info())
        .with("inner_reconnect_count", connection_->inner_reconnect_count());
  }
  // A failure travels through attend() to carry(), which allows no reconnect for it.
  co_return verdict;
}

}  // namespace

Task<Failure> tunnel_loop(TunnelLoopInputs inputs) {
  // The name is read before the inputs are moved into the loop below.
  SPAN_DEBUG(span, "tunnel_loop").with("protocol", inputs.connection->protocol().name());
  TunnelLoop loop(std::move(inputs));
  co_return co_await loop.run();
}

}  // namespace tunnel_loop
