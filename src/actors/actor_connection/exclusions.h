// The addresses that stay reachable beside the tunnel in every state. The edge and captive portals
// are not among them: the connection attempt that needs them opens the firewall for them.

#pragma once

#include "actor_connection/policy.h"
#include "split_tunnel/routing_plan.h"

namespace actor_connection {

// The probes of the managed networks, and the external emergency signal.
std::vector<ip::Address> customer_configured_managed_endpoint_ips(const Situation& situation);

split_tunnel::FixedIps calculate_fixed_fw_ips(const Situation& situation,
                                              const std::vector<ip::Address>& api_ips);

split_tunnel::ActiveSplitConfig calculate_active_split_config(const Situation& situation,
                                                              const split_tunnel::FixedIps& fixed);

}  // namespace actor_connection
