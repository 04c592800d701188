/*
 * Ties each power announcement and each wake state to its name in records.
 */
#include "machine/power.h"

#include "record/describe.h"

namespace machine {

DESCRIBE_ENUMERATION(PowerStatus) {
  enumeration.value<PowerStatus::Suspend>("Suspend");
  enumeration.value<PowerStatus::Wakeup>("Wakeup");
  enumeration.value<PowerStatus::WillWakeup>("WillWakeup");
  enumeration.value<PowerStatus::SuspendCancelled>("SuspendCancelled");
}

// These names are lower case, unlike those of PowerStatus, so readers must keep the case of each.
DESCRIBE_ENUMERATION(WakeState) {
  enumeration.value<WakeState::Awake>("awake");
  enumeration.value<WakeState::Asleep>("asleep");
}

}  // namespace machine
