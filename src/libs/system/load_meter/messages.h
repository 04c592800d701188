#pragma once

#include "bus/names.h"
#include "machine/system_load.h"

namespace load_meter {

// Is answered within seconds, by the actor that reports the device's state.
struct GetSystemLoad {
  static constexpr auto kind = bus::ActorRequest::GetSystemLoad;
  using Answer = machine::SystemLoad;
};

}  // namespace load_meter
