#pragma once

#include "bed/waiting.h"

namespace scenarios {

// As bed::wait_until, for what takes minutes, and more of them on an overloaded machine.
inline void wait_patiently(std::string_view what, const std::function<bool()>& holds) {
  bed::wait_until(what, holds, 5 * bed::patience);
}

}  // namespace scenarios
