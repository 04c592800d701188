#include "settings/end_time.h"

#include <algorithm>

#include "async/continuous_time.h"
#include "async/time.h"
#include "timing/duration.h"

namespace settings {

EndTime EndTime::after(std::chrono::nanoseconds duration) {
  return until(async::continuous_after(duration));
}

bool EndTime::expired() const { return end_ < async::continuous_now(); }

std::chrono::nanoseconds EndTime::remaining() const {
  using std::chrono::nanoseconds;
  if (is_none()) return nanoseconds::zero();
  if (is_indefinite()) return nanoseconds::max();
  return std::max(end_ - async::continuous_now(), nanoseconds::zero());
}

EndTime EndTime::from_form(std::chrono::nanoseconds remaining) {
  return remaining == std::chrono::nanoseconds::zero() ? EndTime() : after(remaining);
}

std::string EndTime::to_debug() const {
  if (is_none()) return "None";
  if (is_indefinite()) return "Indefinitely";
  return "Until(" + timing::duration_text(end_.time_since_epoch()) + ")";
}

}  // namespace settings
