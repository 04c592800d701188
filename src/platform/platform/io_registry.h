// Properties that the hardware reports of itself.

#pragma once

#include <optional>
#include <string>

namespace platform {

// A property of the platform expert device: "IOPlatformSerialNumber", "manufacturer". Blocks.
std::optional<std::string> platform_expert_property(const std::string& name);

}  // namespace platform
