#pragma once

#include "record/record.h"

namespace actor_emergency_disconnect {

// What the organisation's server answers, and what the file on the device says.
struct EmergencyDisconnectSignalResponse {
  bool emergency_disconnect = false;
  RECORD(EmergencyDisconnectSignalResponse);
};

inline constexpr std::size_t longest_signal_document = 65536;

}  // namespace actor_emergency_disconnect
