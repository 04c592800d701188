// The door before the handshake's costly arithmetic (section 5.3 of the whitepaper): only those
// pass who know our public key, and under load only those who can also receive at their address.

#pragma once

#include <expected>
#include <optional>

#include "glissade/primitives.h"
#include "ip/address.h"
#include "platform/clock.h"

namespace glissade {

// Goes on while the computer sleeps: keys age then too.
using Instant = platform::ContinuousClock::time_point;

class RateLimiter {
 public:
  RateLimiter(const PublicKey& own_key, std::uint64_t limit, Instant now);

  struct Refusal {
    WireGuardError reason;
    std::optional<CookieReply> reply;  // with which the sender may try again
  };

  // `message` is an initiation or a response without its padding.
  std::expected<void, Refusal> verify_packet(const std::optional<ip::Address>& source,
                                             Bytes message, Instant now);
  // Begins to count anew, at most once a second.
  void reset_count(Instant now);

 private:
  Cookie current_cookie(const ip::Address& source, Instant now) const;
  CookieReply format_cookie_reply(const Cookie& cookie, const Mac& mac1, std::uint32_t sender);

  Key nonce_key_ = Key::random();
  Key cookie_secret_ = Key::random();
  Hash mac1_key_, cookie_key_;
  std::uint64_t limit_;
  Instant start_, last_reset_;
  std::uint64_t count_ = 0;
  std::uint64_t nonce_counter_ = 0;
};

}  // namespace glissade
