// How this Mac is protected, as its own tools tell. Nothing is remembered between calls.

#pragma once

#include <map>
#include <optional>
#include <string>

#include "async/task.h"

namespace device_info {

// Whether FileVault is on, by mount point; a volume that does not tell is left out. Nothing when
// the list of volumes makes no sense.
async::Task<std::optional<std::map<std::string, bool>>> get_disk_encryption_status();

// Whether the packet filter or the application firewall is on. What cannot be asked counts as off.
async::Task<bool> get_firewall_status();

}  // namespace device_info
