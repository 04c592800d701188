#include "l3forge/packet_rewrite.h"

#include <algorithm>
#include <stdexcept>

#include "l3forge/packet.h"
#include "octets/octets.h"
#include "platform/internet_checksum.h"

namespace l3forge {

namespace {

// Where the value of the first option for the segment size stands (RFC 9293 section 3.2).
std::optional<std::size_t> find_mss(std::span<const std::uint8_t> header) {
  enum : std::uint8_t { end_of_list, no_operation, maximum_segment_size };
  for (std::size_t at = 20; at + 1 < header.size() && header[at] != end_of_list;) {
    std::size_t size = header[at] == no_operation ? 1 : header[at + 1];
    if (header[at] != no_operation && (size < 2 || at + size > header.size())) break;
    if (header[at] == maximum_segment_size) return size == 4 ? std::optional(at + 2) : std::nullopt;
    at += size;
  }
  return std::nullopt;
}

}  // namespace

std::optional<std::uint16_t> clamp_tcp_mss(std::span<std::uint8_t> packet, std::uint16_t bound) {
  auto parsed = Packet::parse(packet);
  if (!parsed || parsed->transport() != Transport::TCP) return std::nullopt;
  auto header = packet.subspan(parsed->transport_offset());
  header = header.first(4uz * (header[12] >> 4));
  auto at = find_mss(header);
  if (!at) return std::nullopt;

  // After an odd number of padding bytes the value lies across two words of the checksum.
  auto words = *at % 2 ? header.subspan(*at - 1, 4) : header.subspan(*at, 2);
  std::uint8_t before[4];
  std::ranges::copy(words, before);
  std::uint16_t announced = *octets::ByteReader(header.subspan(*at)).get_u16();
  std::ignore = octets::ByteWriter(header.subspan(*at)).put_u16(std::min(announced, bound));
  checksum::update(checksum::Mode::tcp, header.subspan<16, 2>(), std::span(before, words.size()),
                   words);
  return announced;
}

std::uint16_t checksum::update(Mode mode, std::span<std::uint8_t, 2> field,
                               std::span<const std::uint8_t> old_bytes,
                               std::span<const std::uint8_t> new_bytes) {
  if (old_bytes.size() != new_bytes.size() || old_bytes.size() % 2) {
    throw std::invalid_argument("a checksum is updated by whole words");
  }
  std::uint16_t before = *octets::ByteReader(field).get_u16();
  if (mode == Mode::udp && before == 0) return 0;
  // Equation 3: ~(~HC + ~m + m').
  std::uint16_t after = platform::InternetChecksum()
                            .add_word(std::uint16_t(~before))
                            .add_word(platform::InternetChecksum().add(old_bytes).checksum())
                            .add(new_bytes)
                            .checksum();
  std::ignore = octets::ByteWriter(field).put_u16(mode == Mode::udp && after == 0 ? 0xffff : after);
  return before;
}

}  // namespace l3forge
