#pragma once

#include <cstdint>

#include "record/record.h"

namespace settings {

// The interfaces that the firewall's rules apply to.
enum class FirewallScope : std::uint8_t { DefaultRouteInterfaces, AllInterfaces };
ENUMERATION(FirewallScope);

// What happens to multicast traffic.
enum class MulticastSetting : std::uint8_t { Allow, Drop };
ENUMERATION(MulticastSetting);

}  // namespace settings
