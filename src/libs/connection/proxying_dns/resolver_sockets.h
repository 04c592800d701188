#pragma once

#include <string>

#include "async/watch.h"
#include "dns_resolver/connection.h"
#include "network_info/network_info.h"

namespace proxying_dns {

// Has the proxy ask the network's own resolvers beside the tunnel, whichever network is current:
// its sockets leave through the interface that the system would take without the tunnel's routes.
// Other programs follow these routes, so the rest of a server that is also the resolver is where
// the policy has it. Resolvers that the firewall keeps from the uplink are asked as the routes say.
dns_resolver::ConnectionSettings::Protect resolver_sockets(
    std::string tunnel, async::WatchReceiver<network_info::NetworkInfo> network);

}  // namespace proxying_dns
