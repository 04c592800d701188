#pragma once

#include <cstdint>

#include "record/record.h"

namespace machine {

// What the system announces before and after it sleeps.
enum class PowerStatus : std::uint8_t { Suspend, Wakeup, WillWakeup, SuspendCancelled };
ENUMERATION(PowerStatus);

enum class WakeState : std::uint8_t { Awake, Asleep };
ENUMERATION(WakeState);

}  // namespace machine
