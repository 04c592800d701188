#pragma once

#include <chrono>
#include <string>

#include "platform/clock.h"

namespace settings {

// When a timed override ends: an administrator's, a pause, or access to the local network. The
// hours in which the Mac sleeps count, and no change of the date moves the end. Written as the time
// that remains.
class EndTime {
 public:
  // An instant of async::continuous_now().
  using Instant = platform::ContinuousClock::time_point;

  constexpr EndTime() = default;  // no override is in force
  static constexpr EndTime indefinitely() { return until(Instant::max()); }
  static EndTime after(std::chrono::nanoseconds duration);
  static constexpr EndTime until(Instant end) {
    EndTime time;
    time.end_ = end;
    return time;
  }

  constexpr bool is_none() const { return end_ == Instant::min(); }
  constexpr bool is_indefinite() const { return end_ == Instant::max(); }
  constexpr Instant instant() const { return end_; }  // Instant::max() when indefinite

  bool expired() const;  // also when there is none
  std::chrono::nanoseconds remaining() const;

  std::string to_debug() const;
  std::chrono::nanoseconds to_form() const { return remaining(); }
  static EndTime from_form(std::chrono::nanoseconds remaining);
  constexpr bool operator==(const EndTime&) const = default;

 private:
  Instant end_ = Instant::min();
};

}  // namespace settings
