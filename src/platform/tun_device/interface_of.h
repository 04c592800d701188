#pragma once

#include <optional>
#include <string>

namespace tun_device {

// The name of the interface, if the descriptor is open and one of a tunnel device.
std::optional<std::string> interface_of(int descriptor);

}  // namespace tun_device
