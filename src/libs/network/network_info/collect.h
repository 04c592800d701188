#pragma once

#include "async/task.h"
#include "error/io_error.h"
#include "network_info/network_info.h"

namespace network_info {

// Takes a new snapshot. Works for every user. Blocks.
error::IoResult<NetworkInfo> collect();
async::Task<error::IoResult<NetworkInfo>> collect_off_thread();

}  // namespace network_info
