#pragma once

#include <algorithm>
#include <cstdint>

namespace exolane_vayl_client {

// The bytes that QUIC and HTTP/3 add to a packet in the tunnel.
inline constexpr std::uint16_t masque_overhead = 53;

// The MTU that the edge assumes of a tunnel over this path.
constexpr std::uint16_t inner_mtu_from_pmtu(std::uint16_t pmtu) {
  return std::uint16_t(std::clamp(pmtu - masque_overhead, 1200, 1420));
}

}  // namespace exolane_vayl_client
