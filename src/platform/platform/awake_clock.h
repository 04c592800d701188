#pragma once

#include <chrono>

namespace platform {

// A monotonic clock that stands still while the computer sleeps. Whether steady_clock itself does
// is up to the C++ library: a Mac's goes on.
std::chrono::steady_clock::time_point awake_now() noexcept;

}  // namespace platform
