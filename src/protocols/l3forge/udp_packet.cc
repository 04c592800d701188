#include "l3forge/udp_packet.h"

#include <netinet/in.h>

#include "platform/internet_checksum.h"

namespace l3forge {

std::optional<std::vector<std::uint8_t>> build_udp_packet(const ip::SocketAddress& source,
                                                          const ip::SocketAddress& destination,
                                                          std::span<const std::uint8_t> payload,
                                                          std::uint8_t hop_limit) {
  bool is_v6 = source.address.is_v6();
  std::size_t header = is_v6 ? 40 : 20, udp_length = 8 + payload.size();
  std::size_t counted = is_v6 ? udp_length : header + udp_length;
  if (is_v6 != destination.address.is_v6() || counted > 0xffff) return std::nullopt;

  std::vector<std::uint8_t> packet;
  packet.reserve(header + udp_length);
  auto append = [&](std::span<const std::uint8_t> bytes) {
    packet.insert(packet.end(), bytes.begin(), bytes.end());
  };
  auto set_word = [&](std::size_t at, std::size_t word) {
    packet[at] = std::uint8_t(word >> 8);
    packet[at + 1] = std::uint8_t(word);
  };

  if (is_v6) {
    packet.assign({0x60, 0, 0, 0, 0, 0, IPPROTO_UDP, hop_limit});
  } else {
    packet.assign({0x45, 0, 0, 0, 0, 0, 0x40, 0, hop_limit, IPPROTO_UDP, 0, 0});
  }
  set_word(is_v6 ? 4 : 2, counted);
  std::size_t addresses = packet.size();
  append(source.address.bytes());
  append(destination.address.bytes());
  if (!is_v6) set_word(10, platform::InternetChecksum().add(packet).checksum());

  packet.resize(header + 8);
  set_word(header, source.port);
  set_word(header + 2, destination.port);
  set_word(header + 4, udp_length);
  append(payload);
  // RFC 768, and RFC 8200 section 8.1.
  std::uint16_t checksum = platform::InternetChecksum()
                               .add_word(IPPROTO_UDP)
                               .add_word(std::uint16_t(udp_length))
                               .add(std::span(packet).subspan(addresses))
                               .checksum();
  set_word(header + 6, checksum == 0 ? 0xffff : checksum);
  return packet;
}

}  // namespace l3forge
