// Names and system values of this computer.

#pragma once

#include <optional>
#include <string>

namespace device_info {

std::optional<std::string> get_device_name();  // the host name

// A value of the system by its name, such as "hw.model". Logs why there is none.
std::optional<std::string> sysctl_by_name(const std::string& name);

}  // namespace device_info
