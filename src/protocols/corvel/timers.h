#pragma once

#include "corvel/state.h"

namespace corvel {

// When the earliest timer of the connection is due, or `never`.
Instant next_timeout(const ConnectionState& state);

// Serves the timers that are due at `state.now`.
void on_timeout(ConnectionState& state);

}  // namespace corvel
