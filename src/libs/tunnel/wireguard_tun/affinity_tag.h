// The tag by which the edge leads a device's datagrams to the server that has its session. It takes
// the place of a message's reserved bytes and of the top byte of its index, which is therefore
// always zero:
//
//   plain    type         0  0  0     index0  index1 index2  0
//   tagged   0xc0 | type  tag, little-endian  index1 index2  index0

#pragma once

#include <cstdint>
#include <span>

namespace wireguard_tun {

using TaggedBytes = std::span<std::uint8_t, 8>;  // the first of a message

void add_session_affinity_tag(std::uint32_t tag, TaggedBytes message);
std::uint32_t clear_session_affinity_tag(TaggedBytes message);

}  // namespace wireguard_tun
