/*
 * Polls a condition with growing pauses until it holds or the time limit has passed.
 */
#include "bed/waiting.h"

#include <stdexcept>
#include <string>
#include <thread>

namespace bed {

using namespace std::chrono_literals;

void wait_until(std::string_view what, const std::function<bool()>& holds,
                std::chrono::seconds limit) {
  const auto end = std::chrono::steady_clock::now() + limit;
  // The pauses run 1, 2, 4, 8, 16, 32 and then 50 ms; the condition is asked before the clock.
  for (auto pause = 1ms; !holds(); pause = std::min(pause * 2, 50ms)) {
    if (std::chrono::steady_clock::now() > end) {
      throw std::runtime_error("waited in vain for " + std::string(what));
    }
    std::this_thread::sleep_for(pause);
  }
}

}  // namespace bed
