#pragma once

#include "network_info/network_info.h"

namespace network_info {

// Whether the Mac's traffic leaves through one and the same network in both snapshots, whatever
// addresses have come or gone. False if one of them has no interface.
bool is_same_network(const NetworkInfo& one, const NetworkInfo& other);

}  // namespace network_info
