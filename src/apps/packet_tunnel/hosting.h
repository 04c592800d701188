#pragma once

#include "async/time.h"
#include "network_extension/provider_host.h"
#include "supervision/watchdog.h"

namespace packet_tunnel {

// The system brings back an extension that has ended, but none that hangs.
inline constexpr std::chrono::seconds longest_hang{30};

// Runs a provider from the system's start until its stop, or until the system is gone. For
// Runtime::block_on.
async::Task<> host_provider(network_extension::ProviderHost host, supervision::Watchdog* watchdog);
// Feeds the watchdog while the provider's thread and the engine's run tasks.
async::Task<> feed(supervision::Watchdog* watchdog, async::Duration pause);

}  // namespace packet_tunnel
