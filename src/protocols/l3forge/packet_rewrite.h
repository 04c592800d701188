// Changing packets in place.

#pragma once

#include <cstdint>
#include <optional>
#include <span>

namespace l3forge {

// Lowers the maximum segment size that a TCP packet announces, and answers the one that it found.
// None, and nothing is changed, when the packet announces none.
std::optional<std::uint16_t> clamp_tcp_mss(std::span<std::uint8_t> packet, std::uint16_t bound);

namespace checksum {

// UDP has zero for "no checksum", and sends a sum of zero as all ones.
enum class Mode : std::uint8_t { tcp, udp };

// Corrects a checksum for bytes that were changed (RFC 1624), and answers what it was. They are of
// one length, begin at an even place of the packet, and end at one.
std::uint16_t update(Mode mode, std::span<std::uint8_t, 2> field,
                     std::span<const std::uint8_t> old_bytes,
                     std::span<const std::uint8_t> new_bytes);

}  // namespace checksum
}  // namespace l3forge
