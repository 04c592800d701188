#pragma once

#include <optional>

#include "async/task.h"
#include "ip/address.h"

namespace dex_runner {

// Whether packets to this address would now go through the tunnel.
async::Task<bool> dex_test_ip_was_tunneled(std::optional<ip::Address> address);

}  // namespace dex_runner
