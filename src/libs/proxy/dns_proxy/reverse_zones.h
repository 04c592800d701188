#pragma once

#include <vector>

#include "dns/name.h"
#include "ip/network.h"

namespace dns_proxy {

// The zones below in-addr.arpa or ip6.arpa that together hold the names of exactly this network's
// addresses, in rising order. 172.16.0.0/12 has sixteen, from 16.172.in-addr.arpa. on.
std::vector<dns::Name> get_arpa_reverses(const ip::Network& network);

}  // namespace dns_proxy
