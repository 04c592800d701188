#pragma once

#include "async/timers.h"

namespace async {

// With the test clock, as if the system had slept for so long: now() has stood still, and the other
// two clocks have gone on.
inline void let_system_sleep(Duration duration) { detail::TestClock::let_system_sleep(duration); }

}  // namespace async
