// Switching a network interface on or off, which the system does by its network service.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "async/task.h"
#include "error/error.h"

namespace actor_ipc {

// The interfaces that a caller may switch. For any other, the functions below fail.
enum class Interfaces : std::uint8_t { all, wifi };

async::Task<error::Result<>> set_interface_enabled(std::string interface, bool enabled,
                                                   Interfaces allowed = Interfaces::all);

// Switches an interface off for a program that will switch it on again. Both the program and the
// daemon may end before that, so a file notes it. An interface that is off already was switched off
// by the user or for another program, and stays as it is.
async::Task<error::Result<>> switch_off_for_now(std::string interface,
                                                Interfaces allowed = Interfaces::all);
// Whether the interface is off because of that.
async::Task<bool> is_off_for_now(std::string interface);
// Switches on again what switch_off_for_now() has switched off and no request has switched since:
// one interface, or all of them.
async::Task<> switch_on_again(std::optional<std::string> only = std::nullopt);

// `report` is what `networksetup -listallhardwareports` prints. Logs why there is no service.
std::optional<std::string> parse_hardware_report_for_network_service(std::string_view interface,
                                                                     std::string_view report);

}  // namespace actor_ipc
