/*
 * Keeps the round-trip estimates up to date: a minimum over a sliding window of time, and the
 * smoothed value and variance from which the probe timeout is computed.
 */
#include "corvel_recovery/rtt.h"

#include <algorithm>

namespace corvel_recovery {

void Minmax::running_min(Duration window, Instant time, Duration value) {
  auto& [best, second, third] = samples_;
  // A new minimum, or even the third sample being too old, makes all three worthless.
  if (value <= best.value || time - third.time > window) return reset(time, value);

  const Sample sample{time, value};
  if (value <= second.value) {
    second = third = sample;
  } else if (value <= third.value) {
    third = sample;
  }

  const Duration age = time - best.time;
  if (age > window) {
    // The runners-up move up when the best expires; the second may have expired too, hence the
    // repeat.
    samples_ = {second, third, sample};
    if (time - best.time > window) samples_ = {second, third, sample};
  } else if (second.time == best.time && age > window / 4) {
    second = third = sample;
  } else if (third.time == second.time && age > window / 2) {
    third = sample;
  }
}

void RttStats::update_rtt(Duration sample, Duration ack_delay, Instant now,
                          bool handshake_confirmed) {
  latest_rtt = sample;
  if (!first_sample_taken) {
    first_sample_taken = true;
    min_rtt.reset(now, sample);
    smoothed_rtt = max_rtt = sample;
    rttvar = sample / 2;
    return;
  }

  min_rtt.running_min(std::chrono::seconds(300), now, sample);
  max_rtt = std::max(max_rtt, sample);
  if (handshake_confirmed) ack_delay = std::min(ack_delay, max_ack_delay);
  // The peer's delay is taken off only if the result stays at or above the minimum: with a minimum
  // of 100 ms, 110 ms less 15 ms remains 110.
  const Duration adjusted = sample - min_rtt.value() >= ack_delay ? sample - ack_delay : sample;
  rttvar = rttvar * 3 / 4 + std::chrono::abs(smoothed_rtt - adjusted) / 4;
  smoothed_rtt = smoothed_rtt * 7 / 8 + adjusted / 8;
}

}  // namespace corvel_recovery
