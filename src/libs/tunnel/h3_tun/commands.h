// Questions to the task that owns the QUIC connection.

#pragma once

#include "async/oneshot.h"
#include "async/time.h"
#include "async/yield.h"
#include "corvel_async/h3_controller.h"
#include "tunnel_protocol/errors.h"

namespace h3_tun {

inline constexpr async::Duration command_timeout = std::chrono::milliseconds(50);

enum class CommandFailure : std::uint8_t { not_sent, unanswered, timed_out };
std::string_view to_text(CommandFailure failure);

template <class T>
using CommandResult = std::expected<T, CommandFailure>;

template <class T>
async::Task<CommandResult<T>> wait_for_answer(bool was_sent, async::OneshotReceiver<T> answer) {
  if (!was_sent) co_return std::unexpected(CommandFailure::not_sent);
  // The connection's task runs before the deadline is checked, so that a pause of the whole thread
  // does not count as a missing answer.
  co_await async::yield();
  auto received = co_await async::timeout(command_timeout, answer.receive());
  if (!received) co_return std::unexpected(CommandFailure::timed_out);
  if (!*received) co_return std::unexpected(CommandFailure::unanswered);
  co_return std::move(**received);
}

// Runs the function in the connection's task and returns its answer. A time-out does not stop it.
template <class Function, class T = std::invoke_result_t<Function, corvel::Connection&>>
async::Task<CommandResult<T>> ask(const corvel_async::H3Controller& controller, Function function) {
  auto [reply, answer] = async::oneshot<T>();
  bool was_sent = controller.run_on_connection(
      [run = std::move(function), sender = std::move(reply)](corvel::Connection& quic) mutable {
        sender.send(run(quic));
      });
  return wait_for_answer(was_sent, std::move(answer));
}

async::Task<tunnel_protocol::Result<corvel::ConnectionId>> get_dcid(
    corvel_async::H3Controller controller);
async::Task<tunnel_protocol::Result<corvel_async::SocketStats>> get_socket_stats(
    corvel_async::H3Controller controller);
// None until discovery has found one, and after a failure, which is logged.
async::Task<std::optional<std::size_t>> get_pmtu(corvel_async::H3Controller controller);

}  // namespace h3_tun
