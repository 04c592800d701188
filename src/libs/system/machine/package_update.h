#pragma once

#include <cstdint>

#include "record/record.h"

namespace machine {

// Whether an update of this software is being installed. The registration is frozen during that
// time.
enum class PackageUpdateState : std::uint8_t { Idle, InProgress };
ENUMERATION(PackageUpdateState);

}  // namespace machine
