/*
 * Describes the one field of the setting, with its second name.
 */
#include "settings/emergency_signals.h"

#include "record/describe.h"

namespace settings {

DESCRIBE_RECORD(LocalEmergencyDisconnectConfiguration) {
  record.field("enabled", enabled).also("local_emergency_signal_enabled");
}

}  // namespace settings
