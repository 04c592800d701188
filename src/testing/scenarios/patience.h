#pragma once

#include <chrono>
#include <functional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <thread>

#include "bed/waiting.h"

namespace scenarios {

// As bed::wait_until, for what takes minutes, and more of them on an overloaded machine.
inline void wait_patiently(std::string_view what, const std::function<bool()>& holds) {
  const auto end = std::chrono::steady_clock::now() + 5 * bed::patience;
  while (!holds()) {
    if (std::chrono::steady_clock::now() > end)
      throw std::runtime_error("waited in vain for " + std::string(what));
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
  }
}

}  // namespace scenarios
