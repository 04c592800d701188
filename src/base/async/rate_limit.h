#pragma once

#include <algorithm>
#include <mutex>

#include "async/time.h"

namespace async {

// Turns that come at once while few are taken, and then one after each interval:
//
//   RateLimit requests(300, 100ms);
//   co_await sleep_until(requests.take());      // 300 at once, then ten each second
//   if (lines.take_if_now()) LOG_WARN(...);
class RateLimit {
 public:
  RateLimit(int at_once, Duration interval) : interval_(interval), saved_(at_once * interval) {}

  // Takes turns, and gives the instant at which the last of them comes.
  Instant take(int count = 1) {
    std::lock_guard lock(mutex_);
    return last_ = earliest() + interval_ * count;
  }
  // Takes a turn if it comes now.
  bool take_if_now() {
    std::lock_guard lock(mutex_);
    const Instant next = earliest() + interval_;
    if (next > now()) return false;
    last_ = next;
    return true;
  }

 private:
  // Turns that nobody took are saved, up to a limit.
  Instant earliest() const { return std::max(last_, now() - saved_); }

  const Duration interval_;
  const Duration saved_;
  std::mutex mutex_;
  Instant last_ = Instant::min();
};

}  // namespace async
