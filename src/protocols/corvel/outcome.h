#pragma once

#include "corvel/state.h"

namespace corvel {

// Acts on what the recovery of `path` has put into `state.outcome`: what was acknowledged is let
// go, and what was lost becomes work again (RFC 9000 section 13.3).
void apply_outcome(ConnectionState& state, Path& path);

// Gives up the packets of an epoch that are under way on `path`, and sends their content anew.
void send_anew(ConnectionState& state, Path& path, Epoch epoch);

}  // namespace corvel
