#pragma once

#include <expected>
#include <optional>
#include <string_view>

#include "glissade/handshake.h"

namespace glissade {

// Tells the caller of an engine what to do. The bytes lie in one of the caller's buffers.
struct EngineOutcome {
  enum Kind : std::uint8_t {
    Idle,           // nothing; also for every datagram that is refused
    Failed,         // the connection has expired
    SendDatagram,   // a handshake message or a cookie, for the peer
    SendTransport,  // a packet or a keepalive, for the peer
    DeliverIpv4,    // a packet from the peer
    DeliverIpv6,
  };

  Kind kind = Idle;
  WritableBytes bytes;
};

// One WireGuard tunnel to one peer. It does no I/O, and takes the time from
// async::continuous_now(). One task at a time calls it.
//
// `out` is where datagrams for the peer are written: handshake messages need up to 295 bytes, a
// packet transport_overhead more than its own. No packet is allocated for or copied: sealing reads
// it where it is, and opening leaves it in its datagram.
class PeerEngine {
 public:
  struct Parameters {
    Key private_key;
    PublicKey peer_public_key{};
    std::optional<Key> preshared_key = {};
    std::chrono::seconds persistent_keepalive{};  // zero: none
    std::uint32_t tunnel_index = 0;               // the upper 24 bits of our session indexes
  };
  static std::expected<PeerEngine, std::string_view> create(const Parameters& parameters);

  // Idle while one is under way, unless forced.
  EngineOutcome format_handshake_initiation(WritableBytes out, bool force_resend);
  // Without a session the packet is dropped, and a handshake begins in its place.
  EngineOutcome encapsulate(Bytes packet, WritableBytes out);
  // A response that completes our handshake yields the keepalive that confirms it, and nothing else
  // yields SendTransport here. Under load, only a sender whose address is told is given a cookie.
  EngineOutcome decapsulate(const std::optional<ip::Address>& source, WritableBytes datagram,
                            WritableBytes out);
  // To be called several times a second: what happens in between counts as having happened then.
  EngineOutcome update_timers(WritableBytes out);

  struct Stats {
    std::optional<std::chrono::nanoseconds> time_since_handshake;
    std::uint64_t bytes_sent = 0;  // of packets
    std::uint64_t bytes_received = 0;
    float estimated_loss = 0;
    std::optional<std::uint32_t> handshake_rtt_ms;
  };
  Stats stats() const;
  bool handshake_expired() const { return handshake_.is_expired(); }
  bool has_cookie() const { return handshake_.has_cookie(); }

 private:
  using Mark = std::chrono::nanoseconds;  // since the start

  struct Timers {
    Mark now{};  // of the last update_timers()
    Mark session_established{}, handshake_started{};
    Mark last_packet_received{}, last_packet_sent{};
    Mark last_data_received{}, last_data_sent{};
    Mark cookie_received{}, last_persistent_keepalive{};
    bool keepalive_wanted = false, handshake_wanted = false;

    void on_packet_sent();
    void on_packet_received();
  };
  struct Slot {
    std::optional<Session> session;
    Mark established{};
  };

  PeerEngine(Handshake handshake, const Parameters& parameters);

  Slot& slot_of(std::uint32_t index) { return slots_[index % slots_.size()]; }
  void install(const Session& session, bool we_initiated);
  void set_current_session(std::uint32_t index);

  EngineOutcome on_initiation(Bytes datagram, WritableBytes out);
  EngineOutcome on_response(const HandshakeResponse& response, WritableBytes out);
  void on_cookie_reply(const CookieReply& reply);
  EngineOutcome on_transport_data(WritableBytes datagram);
  void on_responder_gone(const TransportHeader& message);

  // timers.cc
  void clear_timers();
  void update_session_timers();
  EngineOutcome expire();
  bool needs_handshake();
  bool needs_keepalive();

  Handshake handshake_;
  Instant started_at_;
  RateLimiter rate_limiter_;
  std::chrono::seconds keepalive_interval_;
  std::array<Slot, 8> slots_;
  std::uint32_t current_ = 0;  // our index of the session that sends
  bool we_initiated_ = false;  // the newest session
  Timers timers_;
  std::uint64_t bytes_sent_ = 0, bytes_received_ = 0;
};

}  // namespace glissade
