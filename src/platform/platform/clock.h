// A monotonic clock that goes on while the computer sleeps. The one that stands still then is in
// awake_clock.h.

#pragma once

#include <chrono>

namespace platform {

struct ContinuousClock {
  using duration = std::chrono::nanoseconds;
  using rep = duration::rep;
  using period = duration::period;
  using time_point = std::chrono::time_point<ContinuousClock>;
  static constexpr bool is_steady = true;

  static time_point now() noexcept;
};

}  // namespace platform
