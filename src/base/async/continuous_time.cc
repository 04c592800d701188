/*
 * Turns a delay into an instant, and lets a sleep start short timers again until the clock has
 * reached it.
 */
#include "async/continuous_time.h"

#include <algorithm>

namespace async {

ContinuousInstant continuous_after(Duration duration) {
  const ContinuousInstant now = continuous_now();
  // Compares with what is left before max(), as now + duration could itself overflow.
  return duration > ContinuousInstant::max() - now ? ContinuousInstant::max() : now + duration;
}

bool ContinuousSleep::poll(Context& context) noexcept {
  constexpr Duration between_looks = std::chrono::seconds(1);
  if (deadline_ == ContinuousInstant::max()) return false;
  while (continuous_now() < deadline_) {
    const Duration left = deadline_ - continuous_now();
    if (!timer_.passed(after(std::min(left, between_looks)), context)) return false;
  }
  return true;
}

}  // namespace async
