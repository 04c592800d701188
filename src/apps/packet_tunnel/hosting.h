#pragma once

#include "async/task.h"
#include "network_extension/provider_host.h"

namespace packet_tunnel {

// Runs a provider from the system's start until its stop, or until the system is gone. For
// Runtime::block_on.
async::Task<> host_provider(network_extension::ProviderHost host);

}  // namespace packet_tunnel
