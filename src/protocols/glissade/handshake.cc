#include "glissade/handshake.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "glissade/initiation_times.h"
#include "platform/random.h"
#include "text/bytes.h"

namespace glissade {

namespace {

constexpr std::string_view construction = "Noise_IKpsk2_25519_ChaChaPoly_BLAKE2s";
constexpr std::string_view identifier = "WireGuard v1 zx2c4 Jason@zx2c4.com";
constexpr std::array<std::uint8_t, 12> zero_nonce{};

// HKDF (RFC 5869).
template <std::size_t count>
std::array<Key, count> derive(const Key& chaining_key, Bytes input) {
  Key extracted = b2s_hmac(chaining_key, input);
  std::array<Key, count> keys;
  for (std::size_t i = 0; i < count; ++i) {
    keys[i] =
        b2s_hmac(extracted, i == 0 ? Bytes() : keys[i - 1].bytes, bytes_of(std::uint8_t(i + 1)));
  }
  return keys;
}

}  // namespace

Transcript::Transcript(const PublicKey& responder)
    : chaining_key_(b2s_hash(text::bytes_of(construction))) {
  hash_ = b2s_hash(b2s_hash(chaining_key_.bytes, text::bytes_of(identifier)), responder);
}

void Transcript::add_ephemeral(const PublicKey& key) {
  chaining_key_ = derive<1>(chaining_key_, key)[0];
  hash_ = b2s_hash(hash_, key);
}

void Transcript::add_secret(const Key& secret) {
  auto keys = derive<2>(chaining_key_, secret.bytes);
  chaining_key_ = keys[0];
  field_key_ = keys[1];
}

bool Transcript::add_exchange(const Key& private_key, const PublicKey& public_key) {
  auto secret = shared_secret(private_key, public_key);
  if (secret) add_secret(*secret);
  return secret.has_value();
}

void Transcript::add_preshared_key(const Key& key) {
  auto keys = derive<3>(chaining_key_, key.bytes);
  chaining_key_ = keys[0];
  hash_ = b2s_hash(hash_, keys[1].bytes);
  field_key_ = keys[2];
}

void Transcript::seal(Bytes plain, WritableBytes sealed) {
  aead_seal(field_key_.bytes, zero_nonce, plain, hash_, sealed);
  hash_ = b2s_hash(hash_, sealed);
}

bool Transcript::open(Bytes sealed, WritableBytes plain) {
  if (!aead_open(field_key_.bytes, zero_nonce, sealed, hash_, plain)) return false;
  hash_ = b2s_hash(hash_, sealed);
  return true;
}

std::pair<Key, Key> Transcript::session_keys() const {
  auto keys = derive<2>(chaining_key_, {});
  return {keys[0], keys[1]};
}

std::optional<Handshake> Handshake::create(const Key& private_key, const PublicKey& peer,
                                           std::uint32_t index_base,
                                           const std::optional<Key>& preshared_key) {
  auto secret = shared_secret(private_key, peer);
  if (!secret) return std::nullopt;
  Handshake handshake;
  handshake.private_key_ = private_key;
  handshake.static_secret_ = *secret;
  handshake.preshared_key_ = preshared_key.value_or(Key());
  handshake.public_key_ = public_key_of(private_key);
  handshake.peer_ = peer;
  handshake.index_ = index_base;
  return handshake;
}

std::uint32_t Handshake::next_index() {
  return index_ = (index_ & ~0xffu) | ((index_ + 1) & 0xffu);
}

Timestamp Handshake::stamp() const {
  constexpr std::uint64_t tai64_of_unix_epoch = (1ull << 62) + 37;
  auto time = next_initiation(public_key_).time_since_epoch();
  auto seconds = std::chrono::floor<std::chrono::seconds>(time);
  Timestamp stamp;
  std::ranges::reverse_copy(bytes_of(tai64_of_unix_epoch + seconds.count()), stamp.begin());
  std::ranges::reverse_copy(bytes_of(std::uint32_t((time - seconds).count())), stamp.begin() + 8);
  return stamp;
}

template <class Message>
void Handshake::add_macs(Message& message) {
  auto& [mac1, mac2] = message.macs;
  Bytes covered = bytes_of(message).first(sizeof message - sizeof(Macs));
  mac1 = b2s_keyed_mac_16(mac1_key(peer_), covered);
  if (cookie_) {
    mac2 = b2s_keyed_mac_16(*cookie_, covered, mac1);
  } else {
    platform::fill_random(mac2);
  }
  last_sent_ = {message.sender, mac1};
}

// Exchanges with the peer's static key cannot fail: create() has tried it.
HandshakeInitiation Handshake::format_handshake_initiation(Instant now) {
  Key ephemeral = Key::random();
  HandshakeInitiation message = {.sender = next_index(), .ephemeral = public_key_of(ephemeral)};
  Transcript transcript(peer_);
  transcript.add_ephemeral(message.ephemeral);
  std::ignore = transcript.add_exchange(ephemeral, peer_);
  transcript.seal(public_key_, message.static_key);
  transcript.add_secret(static_secret_);
  transcript.seal(stamp(), message.timestamp);
  add_macs(message);

  previous_ = std::exchange(current_, AwaitingResponse{message.sender, transcript, ephemeral, now});
  is_expired_ = false;
  return message;
}

auto Handshake::receive_handshake_initialization(const HandshakeInitiation& initiation)
    -> Result<std::pair<HandshakeResponse, Session>> {
  Transcript transcript(public_key_);
  transcript.add_ephemeral(initiation.ephemeral);
  PublicKey initiator;
  if (!transcript.add_exchange(private_key_, initiation.ephemeral) ||
      !transcript.open(initiation.static_key, initiator)) {
    return std::unexpected(WireGuardError::InvalidAeadTag);
  }
  if (!equal_in_constant_time(initiator, peer_)) return std::unexpected(WireGuardError::WrongKey);
  transcript.add_secret(static_secret_);
  Timestamp timestamp;
  if (!transcript.open(initiation.timestamp, timestamp))
    return std::unexpected(WireGuardError::InvalidAeadTag);
  if (timestamp <= last_peer_timestamp_)
    return std::unexpected(WireGuardError::WrongTai64nTimestamp);
  last_peer_timestamp_ = timestamp;
  previous_ = std::exchange(current_, std::nullopt);
  is_expired_ = false;

  Key ephemeral = Key::random();
  HandshakeResponse response = {
      .sender = next_index(), .receiver = initiation.sender, .ephemeral = public_key_of(ephemeral)};
  transcript.add_ephemeral(response.ephemeral);
  std::ignore = transcript.add_exchange(ephemeral, initiation.ephemeral);
  std::ignore = transcript.add_exchange(ephemeral, peer_);
  transcript.add_preshared_key(preshared_key_);
  transcript.seal({}, response.nothing);
  add_macs(response);

  auto [theirs, ours] = transcript.session_keys();
  return std::pair(response, Session(response.sender, initiation.sender, theirs, ours));
}

auto Handshake::receive_handshake_response(const HandshakeResponse& response, Instant now)
    -> Result<Session> {
  auto& awaiting = current_ && current_->index == response.receiver ? current_ : previous_;
  if (!awaiting || awaiting->index != response.receiver)
    return std::unexpected(WireGuardError::UnexpectedPacket);

  Transcript transcript = awaiting->transcript;  // a forged response must not spoil the true one
  transcript.add_ephemeral(response.ephemeral);
  bool is_key = transcript.add_exchange(awaiting->ephemeral, response.ephemeral) &&
                transcript.add_exchange(private_key_, response.ephemeral);
  transcript.add_preshared_key(preshared_key_);
  if (!is_key || !transcript.open(response.nothing, {}))
    return std::unexpected(WireGuardError::InvalidAeadTag);

  last_rtt_ms_ = std::uint32_t((now - awaiting->sent) / std::chrono::milliseconds(1));
  awaiting.reset();
  auto [ours, theirs] = transcript.session_keys();
  return Session(response.receiver, response.sender, theirs, ours);
}

auto Handshake::receive_cookie_reply(const CookieReply& reply) -> Result<void> {
  if (!last_sent_) return std::unexpected(WireGuardError::UnexpectedPacket);
  if (reply.receiver != last_sent_->index) return std::unexpected(WireGuardError::WrongIndex);
  Cookie cookie;
  if (!aead_open(cookie_key(peer_), reply.nonce, reply.cookie, last_sent_->mac1, cookie)) {
    return std::unexpected(WireGuardError::InvalidAeadTag);
  }
  cookie_ = cookie;
  return {};
}

std::optional<Instant> Handshake::awaiting_response_since() const {
  return current_ ? std::optional(current_->sent) : std::nullopt;
}

void Handshake::set_expired() {
  current_.reset();
  previous_.reset();
  is_expired_ = true;
}

}  // namespace glissade
