// The state of disk encryption and firewalls, read from the system's tools. Nothing is cached.

#pragma once

#include <map>
#include <optional>
#include <string>

#include "async/task.h"

namespace device_info {

// Whether FileVault is on, by mount point. Volumes with an unknown state are left out. Nothing when
// the list of volumes cannot be read, or the state of one of them not in time: whoever looked for
// that volume would take it for one that is not encrypted.
async::Task<std::optional<std::map<std::string, bool>>> get_disk_encryption_status();

// Whether the packet filter or the application firewall is on. Nothing when that is not known.
async::Task<std::optional<bool>> get_firewall_status();

async::Task<bool> is_packet_filter_enabled();
// Nothing when its tool does not answer.
async::Task<std::optional<bool>> is_application_firewall_enabled();

}  // namespace device_info
