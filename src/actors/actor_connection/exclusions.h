// What stays reachable beside the tunnel, whatever state it is in. The way to the edge and to a
// captive portal is opened by the attempt that needs it.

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
