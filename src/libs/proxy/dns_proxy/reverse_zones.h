#pragma once

#include <optional>

#include "dns/name.h"
#include "ip/network.h"

namespace dns_proxy {

// The network whose reverse names are this name and those below it: 10.0.0.0/8 for
// "10.in-addr.arpa.". Labels that are no numbers do not count, as in the name
// "lb._dns-sd._udp.0.1.168.192.in-addr.arpa.", which stands for 192.168.1.0/32. None for names
// elsewhere.
std::optional<ip::Network> network_of_reverse_name(const dns::Name& name);

}  // namespace dns_proxy
