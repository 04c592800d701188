#pragma once

#include <optional>

#include "dns/name.h"
#include "ip/network.h"

namespace dns_proxy {

// The addresses whose reverse names a name has below it: 10.0.0.0/8 for "10.in-addr.arpa.". A name
// for something else there, as "lb._dns-sd._udp.0.1.168.192.in-addr.arpa.", counts as the reverse
// name that it belongs to. None for all other names.
std::optional<ip::Network> network_of_reverse_name(const dns::Name& name);

}  // namespace dns_proxy
