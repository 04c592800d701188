// The extension's Mach service, and the code-signing requirements by which both ends identify each
// other.

#pragma once

#include <string>
#include <string_view>

#include "error/error.h"

namespace extension_channel {

// For platform::parse_requirement().
inline constexpr std::string_view extension_requirement =
    R"(anchor apple generic and identifier "com.quorvane.vayl.PacketTunnel" and )"
    R"(certificate leaf[subject.OU] = "T3AMQX0Z9K")";
inline constexpr std::string_view daemon_requirement =
    R"(anchor apple generic and identifier "QuorvaneVayl" and )"
    R"(certificate leaf[subject.OU] = "T3AMQX0Z9K")";

// As the extension's bundle declares it now. Reads a small file.
error::Result<std::string> mach_service_name();

}  // namespace extension_channel
