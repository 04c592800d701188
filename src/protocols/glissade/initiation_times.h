// The times that our initiations carry.
//
// A peer refuses an initiation whose time is not later than the last one with the same key. So the
// times of a key have to grow even when the computer's clock is set back, and in whatever tunnel or
// process they are used. They follow the clock once that has caught up.
//
// The times are kept for the process; whoever keeps a key for longer hands them on with
// latest_initiation and initiate_after. Any thread may call these functions.

#pragma once

#include <optional>

#include "glissade/messages.h"
#include "timing/date_time.h"

namespace glissade {

// The time for the next initiation with the private key that belongs to `ours`.
timing::WallTime next_initiation(const PublicKey& ours);

// None if this process has sent none and knows of none.
std::optional<timing::WallTime> latest_initiation(const PublicKey& ours);

// Somebody else may have sent an initiation with this time.
void initiate_after(const PublicKey& ours, timing::WallTime time);

}  // namespace glissade
