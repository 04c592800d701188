#pragma once

#include "async/task.h"
#include "error/io_error.h"
#include "network_info/network_info.h"

namespace network_info {

// A fresh snapshot. Any user may take one. Blocks.
error::IoResult<NetworkInfo> collect();
async::Task<error::IoResult<NetworkInfo>> collect_off_thread();

}  // namespace network_info
