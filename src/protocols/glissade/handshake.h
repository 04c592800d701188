// Noise IK with one peer, in both roles (sections 5.4.2 to 5.4.7 of the whitepaper).
//
// Our last two initiations are remembered, so that a late answer to the earlier one still counts.
// An initiation of the peer is answered at once, and takes the place of one of ours.

#pragma once

#include <chrono>
#include <expected>
#include <optional>

#include "glissade/rate_limiter.h"
#include "glissade/session.h"

namespace glissade {

// The hash of all that a handshake has said, and the key that all its secrets went into.
class Transcript {
 public:
  explicit Transcript(const PublicKey& responder);

  void add_ephemeral(const PublicKey& key);
  // Each secret also chooses the key of the next field. False for a public key that yields none.
  void add_secret(const Key& secret);
  [[nodiscard]] bool add_exchange(const Key& private_key, const PublicKey& public_key);
  void add_preshared_key(const Key& key);

  void seal(Bytes plain, WritableBytes sealed);
  [[nodiscard]] bool open(Bytes sealed, WritableBytes plain);

  std::pair<Key, Key> session_keys() const;  // what the initiator sends with, and the responder

 private:
  Hash hash_;
  Key chaining_key_;
  Key field_key_;
};

class Handshake {
 public:
  template <class T>
  using Result = std::expected<T, WireGuardError>;

  // None for a peer's key that yields no secret. Our indexes are `index_base` with a counter in the
  // lowest byte.
  static std::optional<Handshake> create(const Key& private_key, const PublicKey& peer,
                                         std::uint32_t index_base,
                                         const std::optional<Key>& preshared_key);

  HandshakeInitiation format_handshake_initiation(Instant now);
  Result<std::pair<HandshakeResponse, Session>> receive_handshake_initialization(
      const HandshakeInitiation& initiation);
  Result<Session> receive_handshake_response(const HandshakeResponse& response, Instant now);
  Result<void> receive_cookie_reply(const CookieReply& reply);

  // When the initiation was sent that still waits for its answer.
  std::optional<Instant> awaiting_response_since() const;
  // The handshake counts as expired until the next initiation.
  void set_expired();
  bool is_expired() const { return is_expired_; }

  bool has_cookie() const { return cookie_.has_value(); }
  void clear_cookie() { cookie_.reset(); }
  std::optional<std::uint32_t> last_rtt_ms() const { return last_rtt_ms_; }

 private:
  struct AwaitingResponse {
    std::uint32_t index;
    Transcript transcript;
    Key ephemeral;
    Instant sent;
  };
  struct SentMac {
    std::uint32_t index;
    Mac mac1;
  };

  Handshake() = default;

  std::uint32_t next_index();
  Timestamp stamp() const;
  template <class Message>
  void add_macs(Message& message);

  Key private_key_, static_secret_, preshared_key_;
  PublicKey public_key_{}, peer_{};
  std::uint32_t index_ = 0;

  std::optional<AwaitingResponse> current_, previous_;
  bool is_expired_ = false;
  std::optional<SentMac> last_sent_;
  std::optional<Cookie> cookie_;
  Timestamp last_peer_timestamp_{};
  std::optional<std::uint32_t> last_rtt_ms_;
};

}  // namespace glissade
