#include "platform/clock.h"

#include <time.h>

#include "platform/awake_clock.h"

namespace platform {

ContinuousClock::time_point ContinuousClock::now() noexcept {
  timespec now;
  clock_gettime(CLOCK_BOOTTIME, &now);
  return time_point(std::chrono::seconds(now.tv_sec) + std::chrono::nanoseconds(now.tv_nsec));
}

std::chrono::steady_clock::time_point awake_now() noexcept {
  return std::chrono::steady_clock::now();
}

}  // namespace platform
