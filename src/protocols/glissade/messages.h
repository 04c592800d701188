// The messages as they lie on the wire (section 5.4 of the whitepaper). Numbers are little-endian.

#pragma once

#include <array>
#include <bit>
#include <cstdint>
#include <cstring>
#include <optional>
#include <span>

namespace glissade {

using Bytes = std::span<const std::uint8_t>;
using WritableBytes = std::span<std::uint8_t>;

static_assert(std::endian::native == std::endian::little);

template <class T>
T load_le(const std::uint8_t* at) {
  T value;
  std::memcpy(&value, at, sizeof value);
  return value;
}

// The bytes of a message, or of a number, as they are on the wire.
template <class T>
Bytes bytes_of(const T& value) {
  static_assert(std::has_unique_object_representations_v<T>);
  return {reinterpret_cast<const std::uint8_t*>(&value), sizeof value};
}

enum class MessageType : std::uint32_t {
  HandshakeInitiation = 1,
  HandshakeResponse = 2,
  CookieReply = 3,
  TransportData = 4,
  ResponderGone = 207,
};

inline constexpr std::size_t tag_size = 16;
template <std::size_t size>
using Sealed = std::array<std::uint8_t, size + tag_size>;
using PublicKey = std::array<std::uint8_t, 32>;
using Mac = std::array<std::uint8_t, 16>;
using Cookie = Mac;
using Timestamp = std::array<std::uint8_t, 12>;  // TAI64N; big-endian, so later is greater

// The end of both handshake messages. Each MAC covers all that stands before it.
struct Macs {
  Mac mac1, mac2;
};

struct HandshakeInitiation {
  MessageType type = MessageType::HandshakeInitiation;
  std::uint32_t sender;
  PublicKey ephemeral;
  Sealed<32> static_key;
  Sealed<12> timestamp;
  Macs macs;
};
static_assert(sizeof(HandshakeInitiation) == 148);

struct HandshakeResponse {
  MessageType type = MessageType::HandshakeResponse;
  std::uint32_t sender, receiver;
  PublicKey ephemeral;
  Sealed<0> nothing;
  Macs macs;
};
static_assert(sizeof(HandshakeResponse) == 92);

struct CookieReply {
  MessageType type = MessageType::CookieReply;
  std::uint32_t receiver;
  std::array<std::uint8_t, 24> nonce;
  Sealed<16> cookie;
};
static_assert(sizeof(CookieReply) == 64);

// The sealed packet follows. Alone, and with its own type, it is the message ResponderGone.
struct TransportHeader {
  MessageType type = MessageType::TransportData;
  std::uint32_t receiver;
  std::uint64_t counter;
};
inline constexpr std::size_t transport_overhead = sizeof(TransportHeader) + tag_size;

// None for an unknown type, or a length that the type cannot have.
inline std::optional<MessageType> type_of(Bytes datagram) {
  std::size_t size = datagram.size();
  if (size < sizeof(MessageType)) return std::nullopt;
  auto type = load_le<MessageType>(datagram.data());
  auto if_ = [type](bool fits) { return fits ? std::optional(type) : std::nullopt; };
  switch (type) {
    case MessageType::HandshakeInitiation:
      return if_(size >= sizeof(HandshakeInitiation));
    case MessageType::HandshakeResponse:
      return if_(size >= sizeof(HandshakeResponse));
    case MessageType::CookieReply:
      return if_(size == sizeof(CookieReply));
    case MessageType::TransportData:
      return if_(size >= transport_overhead);
    case MessageType::ResponderGone:
      return if_(size == sizeof(TransportHeader));
  }
  return std::nullopt;
}

// Why a datagram is refused.
enum class WireGuardError : std::uint8_t {
  UnexpectedPacket,
  WrongIndex,
  WrongKey,
  WrongTai64nTimestamp,
  InvalidMac,
  InvalidAeadTag,
  InvalidCounter,
  DuplicateCounter,
  UnderLoad,
};

}  // namespace glissade
