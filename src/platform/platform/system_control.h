// The system's own values, by their names: "kern.uuid", "hw.model".

#pragma once

#include <string>

#include "platform/result.h"

namespace platform {

Result<std::string> system_control(const std::string& name);

}  // namespace platform
