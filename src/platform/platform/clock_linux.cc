/*
 * Reads the kernel's boot-time clock, which counts suspended time, and the steady clock, which on
 * Linux does not. A pretended sleep changes only the second.
 */
#include "platform/clock.h"

#include <time.h>

#include <algorithm>
#include <atomic>

#include "platform/awake_clock.h"
#include "platform/pretended_sleep.h"

namespace platform {

using AwakeClock = std::chrono::steady_clock;

// The times of a test's pretended sleep; `max` while there is none.
static std::atomic<AwakeClock::time_point> fell_asleep_at = AwakeClock::time_point::max();
// The sum of the pretended sleeps that have ended.
static std::atomic<AwakeClock::duration> slept = AwakeClock::duration::zero();

ContinuousClock::time_point ContinuousClock::now() noexcept {
  timespec now;
  clock_gettime(CLOCK_BOOTTIME, &now);
  return time_point(std::chrono::seconds(now.tv_sec) + std::chrono::nanoseconds(now.tv_nsec));
}

AwakeClock::time_point awake_now() noexcept {
  // With a first sleep from 100 s to 130 s, this gives 100 throughout it, and 135 - 30 = 105 at
  // 135 s.
  return std::min(AwakeClock::now(), fell_asleep_at.load(std::memory_order_relaxed)) -
         slept.load(std::memory_order_relaxed);
}

PretendedSleep::PretendedSleep() { fell_asleep_at = AwakeClock::now(); }

PretendedSleep::~PretendedSleep() {
  slept = slept.load() + (AwakeClock::now() - fell_asleep_at.load());
  fell_asleep_at = AwakeClock::time_point::max();
}

}  // namespace platform
