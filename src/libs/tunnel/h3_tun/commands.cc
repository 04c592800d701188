#include "h3_tun/commands.h"

#include "events/log.h"
#include "stats/recorder.h"

namespace h3_tun {
namespace {

using corvel_async::H3Controller;
using corvel_async::SocketStats;
using enum CommandFailure;
using Failure = tunnel_protocol::TunnelConnectionError;

std::unexpected<Failure> command_error(std::string_view text) {
  return std::unexpected(
      Failure{Failure::CommandError, error::IoError(error::IoKind::other, std::string(text))});
}

void record_if_slow(async::Duration latency) {
  if (latency < command_timeout) return;
  stats::StatisticsRecorder::histogram("slow_quic_loop_stats_latency_ms", "tunnel_stats")
      .record(static_cast<double>(latency / std::chrono::milliseconds(1)));
}

}  // namespace

std::string_view to_text(CommandFailure failure) {
  return failure == timed_out ? "deadline has elapsed" : "channel closed";
}

async::Task<tunnel_protocol::Result<corvel::ConnectionId>> get_dcid(H3Controller controller) {
  auto dcid =
      co_await ask(controller, [](corvel::Connection& quic) { return quic.destination_id(); });
  if (dcid) co_return *dcid;
  if (dcid.error() == timed_out) co_return std::unexpected(Failure{Failure::TimedOut});
  co_return command_error(to_text(dcid.error()));
}

async::Task<tunnel_protocol::Result<SocketStats>> get_socket_stats(H3Controller controller) {
  auto [reply, answer] = async::oneshot<SocketStats>();
  bool was_sent = controller.report_connection_stats(
      [sender = std::move(reply), asked_at = async::now()](auto stats) mutable {
        record_if_slow(async::now() - asked_at);
        sender.send(stats.as_socket_stats());
      });
  auto stats = co_await wait_for_answer(was_sent, std::move(answer));
  if (stats) co_return *stats;
  if (stats.error() == not_sent) co_return command_error("Could not send the command");
  if (stats.error() == timed_out)
    co_return command_error("Timed out waiting for stats from QUIC loop");
  co_return command_error(to_text(stats.error()));
}

async::Task<std::optional<std::size_t>> get_pmtu(H3Controller controller) {
  auto pmtu = co_await ask(controller, [](corvel::Connection& quic) {
    return quic.active_path_stats().and_then([](const auto& path) { return path.settled_pmtu; });
  });
  if (pmtu) co_return *pmtu;
  LOG_ERROR("{}", pmtu.error() == not_sent
                      ? "Failed to send QUIC command. PMTU cannot be established"
                  : pmtu.error() == unanswered ? "Failed to retrieve PMTU due to receive error"
                                               : "Failed to retrieve PMTU in the allotted time")
      .with("err", pmtu.error());
  co_return std::nullopt;
}

}  // namespace h3_tun
