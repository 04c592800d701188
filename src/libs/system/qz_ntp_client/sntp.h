#pragma once

#include <chrono>
#include <string>

#include "async/task.h"
#include "error/error.h"

namespace qz_ntp_client {

// Asks a time server once (SNTP, RFC 4330) how far its clock is ahead of this system's. `server` is
// a host name, with a port if it is not the usual one.
async::Task<error::Result<std::chrono::nanoseconds>> measure_offset(std::string server);

}  // namespace qz_ntp_client
