#pragma once

#include "record/record.h"

// Where emergency disconnects are signalled besides the device API.
namespace settings {

struct LocalEmergencyDisconnectConfiguration {
  bool enabled = false;  // the signal file is watched
  RECORD(LocalEmergencyDisconnectConfiguration);
};

}  // namespace settings
