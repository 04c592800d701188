#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "ip/socket_address.h"

namespace l3forge {

// An IP packet with one UDP datagram, which may not be fragmented. None when the addresses are of
// two families, or the payload is too long for the fields that count it.
std::optional<std::vector<std::uint8_t>> build_udp_packet(const ip::SocketAddress& source,
                                                          const ip::SocketAddress& destination,
                                                          std::span<const std::uint8_t> payload,
                                                          std::uint8_t hop_limit);

}  // namespace l3forge
