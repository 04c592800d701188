#pragma once

#include "error/error.h"

namespace help_desk {

// The help desk stands outside the environment in which such devices have to stay.
inline constexpr const char* fedramp_refusal = "Cannot submit feedback in FedRAMP High mode";

// Whether the managed policy has put this device into FedRAMP High mode, for when the daemon does
// not answer. Blocks.
error::Result<bool> policy_wants_fedramp_high();

}  // namespace help_desk
