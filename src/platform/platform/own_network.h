// The guard between a stand-in Mac and the network of the computer that it runs on.

#pragma once

#include <string>

#include "platform/result.h"

namespace platform {

// Whatever changes filter, routes, devices or resolver asks this first. With a root other than "/"
// it fails, as "operation not permitted", unless the calling thread's network is marked as that
// root's.
Result<> check_own_network();

// The mark: on Linux the alias of the loopback interface, "platform-root:" and the root. Of a root
// that is too long for an alias the last 200 bytes count.
//
//   ip link set lo alias "platform-root:$PLATFORM_ROOT"
std::string own_network_mark();

}  // namespace platform
