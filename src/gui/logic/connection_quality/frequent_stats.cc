/*
 * Asks the daemon for frequent measuring at intervals and whenever the tunnel turns out to be new,
 * with one flag that remembers whether the last request still holds.
 */
#include "connection_quality/frequent_stats.h"

namespace connection_quality {

using async::Task;

namespace {

constexpr auto renewal_period = std::chrono::minutes(30);  // the daemon ends them by itself

}  // namespace

FrequentStats::FrequentStats(const ipc_manager::DaemonCalls& calls)
    : calls_(calls), asking_("frequent statistics", renewal_period, [this] { return ask(); }) {}

void FrequentStats::stop() {
  if (!asking_.is_running()) return;
  asking_.pause();
  are_in_force_ = false;
  // Runs as a task of its own because stop() is no coroutine and cannot wait for the answer.
  ending_ = async::spawn_local("end of frequent statistics", end());
}

Task<> FrequentStats::follow_tunnel(std::optional<std::int64_t> seconds_old) {
  const auto last_age = std::exchange(tunnel_age_, seconds_old);
  if (!seconds_old) {
    are_in_force_ = false;
    co_return;
  }
  // An age that falls, say from 10 to 1, means a newer handshake.
  const bool is_new = last_age && *seconds_old < *last_age;
  if (is_new) are_in_force_ = false;
  if (!are_in_force_) co_await ask();
}

Task<> FrequentStats::ask() {
  // A refusal leaves this false, so the next follow_tunnel() with a tunnel asks again.
  are_in_force_ = (co_await calls_.enable_frequent_connection_stats()).has_value();
}
Task<> FrequentStats::end() { std::ignore = co_await calls_.disable_frequent_connection_stats(); }

}  // namespace connection_quality
