/*
 * Describes the one field of the disconnect document under its JSON key.
 */
#include "actor_emergency_disconnect/signal_document.h"

#include "record/describe.h"

namespace actor_emergency_disconnect {

DESCRIBE_RECORD(EmergencyDisconnectSignalResponse) {
  record.field("emergency_disconnect", emergency_disconnect);
}

}  // namespace actor_emergency_disconnect
