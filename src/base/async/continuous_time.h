// Waiting by the clock that goes on while the system sleeps: for times that are promised to people,
// who count the night too. All other waits use time.h.

#pragma once

#include "async/time.h"

namespace async {

using ContinuousInstant = platform::ContinuousClock::time_point;

// The instant after `duration`, by continuous_now(). ContinuousInstant::max() is never.
ContinuousInstant continuous_after(Duration duration);

// The system's timers stand still while it sleeps, so this one reads the clock every second. If its
// time has passed in the sleep, it completes within a second of the system's waking.
class [[nodiscard]] ContinuousSleep {
 public:
  using Output = void;
  explicit ContinuousSleep(ContinuousInstant deadline) : deadline_(deadline) {}

  bool poll(Context& context) noexcept;
  void take() {}

 private:
  ContinuousInstant deadline_;
  detail::Timer timer_;
};

inline ContinuousSleep sleep_until(ContinuousInstant deadline) { return ContinuousSleep(deadline); }

}  // namespace async
