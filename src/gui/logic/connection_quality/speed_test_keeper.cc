/*
 * Publishes the course of a speed test in state_ by polling the daemon. run() starts a test and
 * catch_up() adopts one that is already known to the daemon; both end in follow_test, which asks
 * once a second until the test ends or the time is up. Each answer passes through read, and
 * working_ holds the task that does this.
 */
#include "connection_quality/speed_test_keeper.h"

#include "connection_quality/polling.h"

namespace connection_quality {

using async::Task;
using std::chrono::seconds;

namespace {

constexpr auto longest_test = seconds(300);
constexpr std::size_t most_samples = 60;

}  // namespace

void SpeedTestKeeper::run() {
  if (state_->phase == SpeedTestPhase::running) return;
  // Set before the task is spawned, so that a second call returns at once. It also clears the
  // results of the previous test.
  state_.set({.phase = SpeedTestPhase::running});
  working_ = async::spawn_local("speed test", start_test());
}

void SpeedTestKeeper::catch_up() {
  if (state_->phase == SpeedTestPhase::running) return;
  working_ = async::spawn_local("speed test of others", take_over());
}

// Gives nothing both when the call fails and when its answer cannot be parsed, so callers treat
// the two alike.
Task<std::optional<SpeedTestState>> SpeedTestKeeper::read(Answer answer) {
  const auto json = value_of(co_await std::move(answer), "speed test");
  if (!json) co_return std::nullopt;
  auto state = SpeedTestState::from_daemon_json(*json);
  if (state) co_return *std::move(state);
  LOG_ERROR("The daemon's speed test cannot be read").with("err", state.error());
  co_return std::nullopt;
}

Task<> SpeedTestKeeper::take_over() {
  auto last = co_await read(calls_.get_speed_test_results_json());
  if (!last) co_return;
  const SpeedTestPhase phase = last->phase;
  // An idle or failed answer leaves the present state as it is, including a failure that this app
  // has recorded.
  if (phase != SpeedTestPhase::done && phase != SpeedTestPhase::running) co_return;
  state_.set(*std::move(last));
  if (phase == SpeedTestPhase::running) co_await follow_test();
}

Task<> SpeedTestKeeper::start_test() {
  auto started = co_await read(calls_.start_speed_test_json());
  if (!started) {
    state_.set(SpeedTestState::failed(SpeedTestUnreachable()));
  } else if (started->phase == SpeedTestPhase::failed) {
    started->finished_at = async::wall_now();
    state_.set(*std::move(started));
  } else {
    co_await follow_test();
  }
}

Task<> SpeedTestKeeper::follow_test() {
  const auto deadline = async::after(longest_test);
  while (async::now() < deadline) {
    co_await async::sleep(seconds(1));
    auto told = co_await read(calls_.get_speed_test_results_json());
    // A single lost answer does not end the test; the deadline still runs on.
    if (!told) continue;
    if (told->phase == SpeedTestPhase::idle)  // a new daemon, which knows of no test
      co_return state_.set(SpeedTestState::failed(SpeedTestUnreachable()));
    const bool has_ended = told->phase != SpeedTestPhase::running;
    if (has_ended) told->finished_at = async::wall_now();
    state_.set(with_earlier_samples(*std::move(told)));
    if (has_ended) co_return;
  }
  state_.set(SpeedTestState::failed(SpeedTestTimedOut()));
}

// A new step, or the other path, begins a new series.
SpeedTestState SpeedTestKeeper::with_earlier_samples(SpeedTestState next) const {
  const auto& now = state_->live;
  if (!now || !next.live || now->step != next.live->step ||
      now->inside_tunnel != next.live->inside_tunnel)
    return next;
  std::vector<double> samples = now->samples;
  samples.insert(samples.end(), next.live->samples.begin(), next.live->samples.end());
  // Drops the oldest: 60 earlier samples and a new one make 61, so the first goes.
  if (samples.size() > most_samples) samples.erase(samples.begin(), samples.end() - most_samples);
  next.live->samples = std::move(samples);
  return next;
}

}  // namespace connection_quality
