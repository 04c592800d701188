// Switching a network interface on or off, which the system does by its network service.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "async/task.h"
#include "error/error.h"

namespace actor_ipc {

enum class Interfaces : std::uint8_t { all, wifi };

// Fails for an interface that is none of `allowed`.
async::Task<error::Result<>> set_interface_enabled(std::string interface, bool enabled,
                                                   Interfaces allowed = Interfaces::all);

// `report` is what `networksetup -listallhardwareports` prints. Logs why there is no service.
std::optional<std::string> parse_hardware_report_for_network_service(std::string_view interface,
                                                                     std::string_view report);

}  // namespace actor_ipc
