// For tests: a computer that sleeps.

#pragma once

namespace platform {

// While it lives, awake_now() stands still in this process. steady_clock goes on, as on a Mac that
// sleeps. One at a time.
class PretendedSleep {
 public:
  PretendedSleep();
  PretendedSleep(const PretendedSleep&) = delete;
  ~PretendedSleep();
};

}  // namespace platform
