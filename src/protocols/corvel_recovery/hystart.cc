/*
 * Splits slow start into rounds and compares the least round-trip time of each with that of the
 * round before. The first packet sent after a round closes marks the end of the next, so sends and
 * acknowledgements must both be reported. A clear rise starts CSS, which either falls back to slow
 * start or ends it after `css_rounds` rounds.
 */
#include "corvel_recovery/hystart.h"

#include <algorithm>

namespace corvel_recovery {
namespace {

// RFC 9406 section 4.3.
constexpr Duration min_rtt_threshold = std::chrono::milliseconds(4);
constexpr Duration max_rtt_threshold = std::chrono::milliseconds(16);
constexpr std::size_t samples_per_round = 8;
constexpr std::size_t css_rounds = 5;

}  // namespace

void Hystart::on_packet_sent(std::uint64_t number) {
  if (!enabled_ || window_end_) return;
  window_end_ = number;
  last_round_min_rtt_ = std::exchange(current_round_min_rtt_, unset);
  rtt_sample_count_ = 0;
}

bool Hystart::on_packet_acked(std::uint64_t number, Duration rtt, Instant now) {
  if (!enabled_) return false;
  current_round_min_rtt_ = std::min(current_round_min_rtt_, rtt);
  const bool has_samples = ++rtt_sample_count_ >= samples_per_round;

  if (has_samples && css_start_time_) {
    rtt_sample_count_ = 0;
    // Eight samples that bring a time below the baseline show that the rise was passing, so CSS is
    // dropped.
    if (current_round_min_rtt_ < css_baseline_min_rtt_) {
      css_baseline_min_rtt_ = unset;
      css_start_time_.reset();
      css_round_count_ = 0;
    }
  } else if (has_samples && last_round_min_rtt_ != unset) {
    // After a round with 80 ms the threshold is 10 ms, so 90 ms starts CSS.
    const auto threshold =
        std::clamp(last_round_min_rtt_ / 8, min_rtt_threshold, max_rtt_threshold);
    if (current_round_min_rtt_ >= last_round_min_rtt_ + threshold) {
      css_baseline_min_rtt_ = current_round_min_rtt_;
      css_start_time_ = now;
    }
  }

  if (!window_end_ || number < *window_end_) return false;
  window_end_.reset();
  if (!css_start_time_ || ++css_round_count_ < css_rounds) return false;
  css_round_count_ = 0;
  return true;
}

void Hystart::on_congestion_event() {
  if (!css_start_time_) return;
  window_end_.reset();
  css_start_time_.reset();
}

}  // namespace corvel_recovery
