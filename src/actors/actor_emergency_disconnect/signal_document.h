#pragma once

#include "record/record.h"

namespace actor_emergency_disconnect {

// The answer of the organisation's server, and the content of the file on the device.
struct EmergencyDisconnectSignalResponse {
  bool emergency_disconnect = false;
  RECORD(EmergencyDisconnectSignalResponse);
};

inline constexpr std::size_t longest_signal_document = 65536;

}  // namespace actor_emergency_disconnect
