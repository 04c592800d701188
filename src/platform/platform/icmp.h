#pragma once

#include "platform/descriptor.h"

namespace platform {

// A socket that sends ICMP messages, or ICMPv6 ones, and receives all that come to this computer,
// whoever they answer. Those of IPv4 stand behind their IP header.
Result<Descriptor> open_icmp_socket(bool ipv6);

}  // namespace platform
