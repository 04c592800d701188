/*
 * Puts questions to a running connection through its channel. Each message carries the sending end
 * of a oneshot, and send_command() waits a limited time for the answer. A closed channel, a
 * dropped reply and a timeout all come out as an empty optional; only the timeout is logged.
 */
#include "tunnel_loop/commander.h"

#include "events/log.h"

namespace tunnel_loop {

namespace {

using namespace std::chrono_literals;
using async::Task;

template <class Message, class Answer>
Task<std::optional<Answer>> send_command(async::Sender<ConnectionMessage> sender, const char* name,
                                         async::Duration patience = 50ms) {
  auto [reply, answer] = async::oneshot<Answer>();
  if (!co_await sender.send(Message{std::move(reply)})) co_return std::nullopt;
  auto answered = co_await async::timeout(patience, answer.receive());
  // The outer optional tells whether time ran out, the inner one whether an answer came. Only the
  // outer is unwrapped here, so a dropped reply stays empty.
  if (answered) co_return *std::move(answered);
  LOG_WARN("Timed out waiting for {} response", name);
  co_return std::nullopt;
}

template <class Answer>
Task<bool> is_answered(Task<std::optional<Answer>> asking) {
  co_return (co_await std::move(asking)).has_value();
}

Task<std::optional<vayl_stats::VaylStats>> ask_for_stats(async::Sender<ConnectionMessage> sender) {
  auto answer = co_await send_command<message::Stats, std::optional<vayl_stats::VaylStats>>(
      std::move(sender), "stats");
  // The answer is itself optional, so "no statistics" and "no answer" become the same empty
  // result.
  co_return answer.value_or(std::nullopt);
}

}  // namespace

Task<std::optional<vayl_stats::VaylStats>> ConnectionCommander::stats() const {
  return ask_for_stats(sender_);
}

Task<std::optional<ConnectionCommander::LogState>> ConnectionCommander::set_connection_log(
    bool enabled) const {
  // The task gets its own copy of the sender, so it does not depend on this object while it runs.
  if (enabled)
    return send_command<message::EnableConnectionLog, LogState>(sender_, "enable-connection-log");
  return send_command<message::DisableConnectionLog, LogState>(sender_, "disable-connection-log");
}

Task<std::optional<bool>> ConnectionCommander::flush_connection_log() const {
  return send_command<message::FlushConnectionLog, bool>(sender_, "flush-connection-log", 30s);
}

Task<bool> ConnectionCommander::set_frequent_connection_stats(bool enabled) const {
  // These answers carry no data, so their arrival is all that is reported.
  return is_answered(enabled
                         ? send_command<message::EnableFrequentConnectionStats, std::monostate>(
                               sender_, "enable-frequent-connection-stats")
                         : send_command<message::DisableFrequentConnectionStats, std::monostate>(
                               sender_, "disable-frequent-connection-stats"));
}

}  // namespace tunnel_loop
