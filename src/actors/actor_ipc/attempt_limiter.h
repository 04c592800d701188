#pragma once

#include <chrono>

#include "async/time.h"

namespace actor_ipc {

// Keeps a short code from being guessed. After a wrong attempt the next is refused for a second,
// then for two, and so on up to a minute, until one is right.
class AttemptLimiter {
 public:
  // How long to wait before the next attempt; zero when it may be made now.
  std::chrono::seconds time_to_wait() const {
    return std::chrono::ceil<std::chrono::seconds>(
        std::max(next_attempt_ - async::now(), async::Duration::zero()));
  }

  void on_wrong() {
    next_attempt_ = async::after(delay_);
    delay_ = std::min(2 * delay_, longest_delay);
  }
  void on_right() { delay_ = first_delay; }

 private:
  static constexpr std::chrono::seconds first_delay{1};
  static constexpr std::chrono::seconds longest_delay{60};

  std::chrono::seconds delay_ = first_delay;
  async::Instant next_attempt_ = async::now();
};

}  // namespace actor_ipc
