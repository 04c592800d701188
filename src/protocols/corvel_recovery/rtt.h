#pragma once

#include <array>

#include "corvel_recovery/settings.h"

namespace corvel_recovery {

// The timers cannot be finer (RFC 9002 section 6.1.2).
inline constexpr Duration granularity = std::chrono::milliseconds(1);

// The least value within a window of time, kept in three samples: the best, and the best of the
// last three quarters and of the last half (Kathleen Nichols's algorithm).
class Minmax {
 public:
  explicit Minmax(Duration value) { reset({}, value); }

  Duration value() const { return samples_[0].value; }
  void reset(Instant time, Duration value) { samples_.fill({time, value}); }
  void running_min(Duration window, Instant time, Duration value);

 private:
  struct Sample {
    Instant time;
    Duration value;
  };
  std::array<Sample, 3> samples_;
};

// RFC 9002 section 5.
struct RttStats {
  explicit RttStats(Duration initial_rtt)
      : max_rtt(initial_rtt),
        smoothed_rtt(initial_rtt),
        rttvar(initial_rtt / 2),
        min_rtt(initial_rtt) {}

  void update_rtt(Duration sample, Duration ack_delay, Instant now, bool handshake_confirmed);
  // The probe timeout without the peer's delay and without back-off.
  Duration pto() const { return smoothed_rtt + std::max(4 * rttvar, granularity); }

  Duration latest_rtt{};
  Duration max_rtt;
  Duration smoothed_rtt;
  Duration rttvar;
  Duration max_ack_delay{};  // the peer's
  Minmax min_rtt;
  bool first_sample_taken = false;
};

}  // namespace corvel_recovery
