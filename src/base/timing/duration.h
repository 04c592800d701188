#pragma once

#include <chrono>
#include <string>

namespace timing {

// A duration as logs show it, in the largest unit that makes it 1 or more: 1.5s, 300ms, 45µs, 0ns.
std::string duration_text(std::chrono::nanoseconds duration);

}  // namespace timing
