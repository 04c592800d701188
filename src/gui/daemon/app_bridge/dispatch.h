#pragma once

#include <cstdint>

#include "app_bridge/message.h"

namespace app_bridge {

// Finds the function in functions.inc and reads its arguments, on the calling thread. What it
// throws is the call's outcome: a panic.
void dispatch_primary(std::int32_t function, std::int64_t port, Arguments arguments);
Message dispatch_sync(std::int32_t function, Arguments arguments);

}  // namespace app_bridge
