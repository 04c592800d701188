// Keeps the app's processes, and the updater, from changing the VPN configuration at the same time.

#pragma once

#include "async/task.h"
#include "fs/lock.h"
#include "vpn_lifecycle/error.h"

namespace vpn_lifecycle {

// Root and every other user have a lock of their own.
std::string vpn_operation_lock_path();

// Tries for 30 seconds.
async::Task<Result<fs::ExclusiveFileLock>> acquire_vpn_operation_lock(
    std::string path = vpn_operation_lock_path());

}  // namespace vpn_lifecycle
