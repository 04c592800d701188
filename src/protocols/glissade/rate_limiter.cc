/*
 * Screens handshake messages by their two MACs. verify_packet() tests the first against our public
 * key, counts the message, and past the limit also wants the second, made with a cookie bound to
 * the source address. The cookie is computed anew from a secret, the time and the address, so
 * nothing is kept per sender. Unless reset_count() is called regularly, the count stays above the
 * limit.
 */
#include "glissade/rate_limiter.h"

#include <algorithm>

namespace glissade {

using namespace std::chrono_literals;

RateLimiter::RateLimiter(const PublicKey& own_key, std::uint64_t limit, Instant now)
    : mac1_key_(mac1_key(own_key)),
      cookie_key_(cookie_key(own_key)),
      limit_(limit),
      start_(now),
      last_reset_(now) {}

std::expected<void, RateLimiter::Refusal> RateLimiter::verify_packet(
    const std::optional<ip::Address>& source, Bytes message, Instant now) {
  std::size_t covered = message.size() - sizeof(Macs);
  auto [mac1, mac2] = load_le<Macs>(&message[covered]);
  if (!equal_in_constant_time(mac1, b2s_keyed_mac_16(mac1_key_, message.first(covered)))) {
    return std::unexpected(Refusal{WireGuardError::InvalidMac, {}});
  }
  // Only messages with a valid `mac1` count. With a limit of 10, ten pass here after a reset; the
  // eleventh needs a cookie.
  if (count_++ < limit_) return {};
  if (!source) return std::unexpected(Refusal{WireGuardError::UnderLoad, {}});

  Cookie cookie = current_cookie(*source, now);
  if (equal_in_constant_time(mac2, b2s_keyed_mac_16(cookie, message.first(covered), mac1)))
    return {};
  auto sender = load_le<std::uint32_t>(&message[sizeof(MessageType)]);
  return std::unexpected(
      Refusal{WireGuardError::UnderLoad, format_cookie_reply(cookie, mac1, sender)});
}

void RateLimiter::reset_count(Instant now) {
  if (now - last_reset_ < 1s) return;
  count_ = 0;
  last_reset_ = now;
}

Cookie RateLimiter::current_cookie(const ip::Address& source, Instant now) const {
  std::array<std::uint8_t, 16> address{};
  std::ranges::copy(source.bytes(), address.begin());
  // Still 0 at 127 s after the start, 1 at 128 s: from then on, cookies made before no longer
  // match.
  std::int64_t rotation = (now - start_) / 128s;
  return b2s_keyed_mac_16(std::span(cookie_secret_.bytes).first(16), bytes_of(rotation), address);
}

CookieReply RateLimiter::format_cookie_reply(const Cookie& cookie, const Mac& mac1,
                                             std::uint32_t sender) {
  CookieReply reply = {.receiver = sender,
                       .nonce = b2s_mac_24(nonce_key_.bytes, bytes_of(nonce_counter_++))};
  aead_seal(cookie_key_, reply.nonce, cookie, mac1, reply.cookie);
  return reply;
}

}  // namespace glissade
