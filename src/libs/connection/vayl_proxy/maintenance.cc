/*
 * Repeats one step until a step fails: wait for a timer or a message from the owner, whichever
 * comes first, and handle it. A step finishes before the next one begins, so the handlers share
 * the connection without a lock. Failures of the protocol or the connection's driver end the loop,
 * while failures to collect statistics are logged and passed over.
 */
#include "vayl_proxy/maintenance.h"

#include "async/join.h"
#include "async/select.h"
#include "error/try.h"
#include "events/log.h"
#include "tunnel_loop/connection_log.h"
#include "tunnel_loop/periodic_stats.h"

namespace vayl_proxy {
namespace {

using namespace std::chrono_literals;
using async::MissedTicks;
using async::on;
using async::Task;
using tunnel_protocol::Result;
using vayl_stats::TunnelConnectionStats;
namespace message = tunnel_loop::message;

// Inherits what it maintains, so that the handlers use the connection, the address and the channel
// as their own members.
class Maintenance : Maintained {
 public:
  explicit Maintenance(Maintained maintained) : Maintained(std::move(maintained)) {}

  Task<Result<>> step() {
    // Once the owner is gone, the last branch is switched off with nullopt. A closed channel would
    // be ready at once in each step and keep the loop spinning.
    co_return co_await async::select_fair(
        on(protocol_timer_.tick(), [this](auto) { return on_tick(); }),
        on(log_timer_.tick(), [this](auto) { return on_log_due(); }),
        on(monitor_timer_.tick(), [this](auto) { return on_network_monitor_due(); }),
        on(has_owner_ ? std::optional(messages.receive()) : std::nullopt,
           [this](auto message) { return on_message(std::move(message)); }));
  }

 private:
  tunnel_protocol::TunnelProtocol& protocol() { return connection->protocol(); }

  Task<Result<>> on_tick() {
    // Looks at the driver without waiting for it. If it has finished, the error from
    // maybe_reconnect_inner() leaves step() through CO_TRY and so ends maintain(). The end is thus
    // noticed at a tick, about half a second later at most while no handler is busy.
    if (co_await async::poll_once(connection->driver_finished()))
      CO_TRY(co_await connection->maybe_reconnect_inner(std::nullopt));
    co_return co_await protocol().tick();
  }

  // Turns an error into nullopt, so that missing statistics do not cost the connection. The
  // occasion is held by value because it is used after the wait.
  Task<std::optional<TunnelConnectionStats>> collect_stats(std::string occasion) {
    auto stats = co_await protocol().stats();
    if (stats) co_return *std::move(stats);
    LOG_WARN("Failed to collect {} stats from the proxy tunnel connection", occasion)
        .with("err", stats.error());
    co_return std::nullopt;
  }

  Task<Result<>> on_log_due() {
    if (auto stats = co_await collect_stats("periodic")) tunnel_loop::log_connection_stats(*stats);
    co_return {};
  }

  Task<Result<>> on_network_monitor_due() {
    if (auto stats = co_await collect_stats("periodic network monitor"))
      network_monitor(*std::move(stats));
    co_return {};
  }

  Task<Result<>> on_message(std::optional<tunnel_loop::ConnectionMessage> message) {
    // An empty message means that the senders are gone. This is no error: the timers go on, and
    // the connection is kept.
    has_owner_ = message.has_value();
    // The type of the request selects the overload of answer(), so a new kind of message does not
    // compile until it has one.
    if (message)
      co_await std::visit([this](auto& request) { return answer(std::move(request)); }, *message);
    co_return {};
  }

  Task<> answer(message::Stats request) {
    std::optional<vayl_stats::VaylStats> snapshot;
    if (auto stats = co_await collect_stats("on-demand"))
      snapshot =
          vayl_stats::VaylStats::of(edge_address, *std::move(stats), protocol().metal_info());
    // Sent even if there are no statistics; the owner then gets an empty snapshot instead of
    // waiting on.
    request.reply.send(std::move(snapshot));
  }
  Task<> answer(message::EnableConnectionLog request) {
    request.reply.send(co_await tunnel_loop::enable_connection_log(connection.get()));
  }
  Task<> answer(message::DisableConnectionLog request) {
    request.reply.send(co_await tunnel_loop::disable_connection_log(connection.get()));
  }
  Task<> answer(message::FlushConnectionLog request) {
    request.reply.send(co_await protocol().flush_connection_logging());
  }
  Task<> answer(message::EnableFrequentConnectionStats request) {
    protocol().enable_frequent_connection_stats();
    // The empty reply tells the owner that the change has been made.
    request.reply.send({});
    co_return;
  }
  Task<> answer(message::DisableFrequentConnectionStats request) {
    protocol().disable_frequent_connection_stats();
    request.reply.send({});
    co_return;
  }

  async::Interval protocol_timer_{500ms, MissedTicks::delay};
  async::Interval log_timer_{120s, MissedTicks::delay};
  async::Interval monitor_timer_{15s, MissedTicks::delay};
  bool has_owner_ = true;
};

}  // namespace

Task<tunnel_protocol::TunnelConnectionError> maintain(Maintained maintained) {
  // Lives across the steps, since the timers and has_owner_ must keep their state from one to the
  // next.
  Maintenance maintenance(std::move(maintained));
  while (true) {
    if (auto outcome = co_await maintenance.step(); !outcome) co_return std::move(outcome).error();
  }
}

}  // namespace vayl_proxy
