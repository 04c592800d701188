/*
 * Turns the outcomes of probes into a deadline until which the way counts as slow. begin_round()
 * says how many outcomes to expect, add() collects them, and judge() then updates the streak of
 * slow rounds. A fast round ends the streak but leaves a deadline that is already set.
 */
#include "actor_dynamic_timeouts/latency_watch.h"

#include <algorithm>

#include "events/log.h"

namespace actor_dynamic_timeouts {

namespace {

constexpr std::uint64_t slowest_fast_handshake_us = 400'000;
constexpr std::uint64_t slowest_fast_rtt_us = 300'000;
constexpr std::uint32_t activation_streak = 3;
constexpr auto slow_for = std::chrono::seconds(540);

bool is_fast(const LatencyWatch::Outcome& outcome) {
  // Without a round trip time the handshake decides alone. Both limits still count as fast.
  return outcome && outcome->tls_handshake_us <= slowest_fast_handshake_us &&
         outcome->tcp_rtt_us.value_or(0) <= slowest_fast_rtt_us;
}

}  // namespace

void LatencyWatch::begin_round(std::size_t probes) {
  outcomes_.clear();
  expected_ = probes;
}

bool LatencyWatch::add(Outcome outcome) {
  outcomes_.push_back(outcome);
  return outcomes_.size() >= expected_ && judge();
}

bool LatencyWatch::judge() {
  if (std::ranges::any_of(outcomes_, is_fast)) {
    if (slow_streak_ > 0) {
      LOG_INFO("Outside-tunnel latency probe round is fast, resetting streak")
          .with("previous_streak", slow_streak_);
    }
    slow_streak_ = 0;
    return false;
  }
  // The streak stays as it is: two slow rounds, one without results and another slow one make
  // three.
  if (std::ranges::none_of(outcomes_, [](const auto& outcome) { return outcome.has_value(); }))
    return false;
  ++slow_streak_;
  LOG_INFO("Outside-tunnel latency probe round is slow")
      .with("slow_streak", slow_streak_)
      .with("activation_streak", activation_streak);
  if (slow_streak_ < activation_streak) return false;
  // Slow rounds after the third move the deadline on as well: one judged at 360 seconds sets it to
  // 900, the next at 480 to 1020.
  slow_until_ = async::after(slow_for);
  LOG_INFO("Activating/extending high timeouts due to sustained outside-tunnel latency")
      .with("slow_streak", slow_streak_)
      .with("deadline_secs", std::chrono::seconds(slow_for).count());
  return true;
}

void LatencyWatch::reset() {
  outcomes_.clear();
  slow_streak_ = 0;
  slow_until_ = async::never;
}

}  // namespace actor_dynamic_timeouts
