// The parts of a packet that are not protected (RFC 9000 section 17), and the two packets that have
// no others.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "corvel_wire/connection_id.h"
#include "corvel_wire/error.h"

namespace corvel_wire {

inline constexpr std::uint32_t protocol_version = 1;
// Every path carries this, and a datagram with an Initial packet has it (RFC 9000 section 14).
inline constexpr std::size_t min_datagram_size = 1200;

enum class PacketType : std::uint8_t {
  Initial,
  Retry,
  Handshake,
  ZeroRTT,
  VersionNegotiation,
  Short
};
std::string_view to_text(PacketType type);

// The packet-number spaces.
enum class Epoch : std::uint8_t { Initial, Handshake, Application };
inline constexpr std::array epochs = {Epoch::Initial, Epoch::Handshake, Epoch::Application};

constexpr Epoch epoch_of(PacketType type) {
  if (type == PacketType::Initial) return Epoch::Initial;
  return type == PacketType::Handshake ? Epoch::Handshake : Epoch::Application;
}

template <class T>
struct PerEpoch : std::array<T, epochs.size()> {
  T& operator[](Epoch epoch) { return this->data()[static_cast<std::size_t>(epoch)]; }
  const T& operator[](Epoch epoch) const { return this->data()[static_cast<std::size_t>(epoch)]; }
};

// Points into the packet that it was read from.
struct Header {
  PacketType type = PacketType::Short;
  std::uint32_t version = 0;
  Bytes dcid;  // of another version than 1 they may be longer than a ConnectionId
  Bytes scid;
  Bytes token;             // Initial, Retry
  Bytes versions;          // VersionNegotiation: four bytes each
  bool key_phase = false;  // Short; protected, so not known to from_bytes
  std::size_t size = 0;    // what from_bytes read: up to the Length field or the packet number

  // A short header does not tell how long its id is.
  static Result<Header> from_bytes(Bytes packet, std::size_t short_dcid_size);
  // Writes up to the Length field or the packet number, and tells how much that was.
  Result<std::size_t> to_bytes(WritableBytes out, std::size_t number_size = 1) const;

  bool offers_version(std::uint32_t wanted) const;
  std::string to_text() const;
};

// A server's answer to a packet of a version that it does not speak. Tells the size.
Result<std::size_t> negotiate_version(const Header& received, WritableBytes out);

// A server's answer to an Initial packet whose sender shall first prove its address: by sending
// `token` to `new_scid`. Tells the size.
Result<std::size_t> retry(const Header& received, const ConnectionId& new_scid, Bytes token,
                          WritableBytes out);
// Whether `packet` is a Retry for the Initial packet sent to `odcid` (RFC 9001 section 5.8).
bool verify_retry_integrity(Bytes packet, const ConnectionId& odcid);

// How many bytes tell `number` to a peer that has received `largest_acked` (RFC 9000 appendix A.2).
std::size_t pkt_num_size(std::uint64_t number, std::uint64_t largest_acked);
// RFC 9000 appendix A.3.
std::uint64_t decode_pkt_num(std::uint64_t largest, std::uint64_t truncated, std::size_t size);

}  // namespace corvel_wire
