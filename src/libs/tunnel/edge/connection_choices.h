#pragma once

#include <cstdint>
#include <string_view>

#include "record/record.h"

// How the device connects to the edge.
namespace edge {

enum class EdgeProtocolChoice : std::uint8_t {
  Wireguard,
  MasqueH3,
  MasqueH2,
  MasqueH3WithH2Fallback,  // both are raced, HTTP/3 first
};
ENUMERATION(EdgeProtocolChoice);

enum class ProtocolRacePreference : std::uint8_t { AsConfigured, SwapPrimaryAndSecondary };
ENUMERATION(ProtocolRacePreference);

// What to do where large packets do not pass over IPv6.
enum class AddressFamilyPreference : std::uint8_t { RejectLowIpv6PathMtu, PreferIpv4 };
ENUMERATION(AddressFamilyPreference);

// Which process carries the tunnel's packets.
enum class ConnectionDataPlane : std::uint8_t { Daemon, NetworkExtension };
ENUMERATION(ConnectionDataPlane);

enum class GlobalAccelerationEndpoint : std::uint8_t { GlobalAcceleration, Anycast };
ENUMERATION(GlobalAccelerationEndpoint);
std::string_view to_text(GlobalAccelerationEndpoint endpoint);

}  // namespace edge
