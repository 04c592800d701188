#pragma once

#include "async/cancellation.h"
#include "packet_tunnel_types/lifecycle.h"
#include "vpn_lifecycle/system.h"

namespace vayl_app {

// One operation for the daemon, under the VPN operation lock. Whatever happens becomes an outcome;
// what deserves a trace stands in the system's log. A task of the main thread.
async::Task<packet_tunnel_types::PacketTunnelLifecycleOutcome> execute_lifecycle_operation(
    packet_tunnel_types::LifecycleOperation operation,
    vpn_lifecycle::SystemExtensionRequests* extensions,
    vpn_lifecycle::VpnManagerOperations* preferences, async::CancellationToken cancellation);

}  // namespace vayl_app
