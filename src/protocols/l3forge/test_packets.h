// For tests: packets, and whether their checksums hold.

#pragma once

#include <netinet/in.h>

#include <algorithm>
#include <vector>

#include "l3forge/packet.h"
#include "l3forge/udp_packet.h"
#include "platform/internet_checksum.h"

namespace l3forge {

using TestPacket = std::vector<std::uint8_t>;

// A datagram of this size, headers included.
inline TestPacket udp_of_size(const ip::Address& from, const ip::Address& to, std::size_t size) {
  return *build_udp_packet({from, 1000}, {to, 53},
                           TestPacket(size - (from.is_v6() ? 48 : 28), 0xab), 64);
}

// Zero for a TCP or UDP packet that is intact.
inline std::uint16_t transport_checksum(const TestPacket& bytes) {
  Packet packet = *Packet::parse(bytes);
  auto segment = std::span(bytes).subspan(packet.transport_offset());
  return platform::InternetChecksum()
      .add(packet.source().bytes())
      .add(packet.destination().bytes())
      .add_word(packet.transport() == Transport::TCP ? IPPROTO_TCP : IPPROTO_UDP)
      .add_word(std::uint16_t(segment.size()))
      .add(segment)
      .checksum();
}

// The options fill whole words. The checksum of the IP header is not right.
inline TestPacket tcp_segment(const ip::Address& from, const ip::Address& to, std::uint8_t flags,
                              const TestPacket& options, std::size_t payload = 0) {
  std::size_t tcp = from.is_v6() ? 40 : 20;
  TestPacket packet = udp_of_size(from, to, tcp + 20 + options.size() + payload);
  packet[from.is_v6() ? 6 : 9] = IPPROTO_TCP;
  packet[tcp + 12] = std::uint8_t((20 + options.size()) / 4 << 4);
  packet[tcp + 13] = flags;
  packet[tcp + 16] = packet[tcp + 17] = 0;
  std::ranges::copy(options, packet.begin() + std::ptrdiff_t(tcp) + 20);
  std::uint16_t checksum = transport_checksum(packet);
  packet[tcp + 16] = std::uint8_t(checksum >> 8);
  packet[tcp + 17] = std::uint8_t(checksum);
  return packet;
}

}  // namespace l3forge
