/*
 * Writes the session tag into the first eight bytes of a message and takes it out again, both in
 * place.
 */
#include "wireguard_tun/affinity_tag.h"

#include <algorithm>

#include "events/log.h"
#include "glissade/messages.h"
#include "text/hex.h"

namespace wireguard_tun {

void add_session_affinity_tag(std::uint32_t tag, TaggedBytes message) {
  LOG_TRACE("add_session_affinity_tag from {} -> {}", text::to_hex(message), tag);
  message[0] = (message[0] & 0x0f) | 0xc0;
  // Has to come before the copy, which fills bytes 1 to 4 and so overwrites byte 4.
  message[7] = message[4];
  std::ranges::copy(glissade::bytes_of(tag), message.begin() + 1);
}

std::uint32_t clear_session_affinity_tag(TaggedBytes message) {
  LOG_TRACE("clear_session_affinity_tag from {}", text::to_hex(message));
  if (message[0] != std::uint8_t(glissade::MessageType::ResponderGone)) message[0] &= 0x0f;
  // Read before byte 4 is restored, since until then that byte holds the top of the tag.
  auto tag = glissade::load_le<std::uint32_t>(&message[1]);
  message[4] = message[7];
  message[1] = message[2] = message[3] = message[7] = 0;
  LOG_TRACE("clear_session_affinity_tag to {}, affinity_tag: {}", text::to_hex(message), tag);
  return tag;
}

}  // namespace wireguard_tun
