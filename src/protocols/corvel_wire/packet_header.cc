/*
 * Reads and writes the unprotected start of a packet, builds the Version Negotiation and Retry
 * answers, and shortens and restores packet numbers. Header::from_bytes stops before the protected
 * part, and its views stay valid only as long as the packet does. Header::to_bytes and
 * negotiate_version share one writer for the long form. A Retry is a written header followed by a
 * tag, and the check of a received Retry computes the same tag again and compares.
 */
#include "corvel_wire/packet_header.h"

#include <fmt/core.h>
#include <openssl/aead.h>
#include <openssl/mem.h>
#include <openssl/rand.h>

#include <bit>
#include <vector>

#include "error/try.h"
#include "octets/octets.h"
#include "text/enum_table.h"
#include "text/hex.h"

namespace corvel_wire {

using octets::ByteReader;
using octets::ByteWriter;

namespace {

constexpr std::uint8_t long_form_bit = 0x80;
constexpr std::uint8_t fixed_bit = 0x40;
constexpr std::uint8_t key_phase_bit = 0x04;
// By the two type bits of a long header.
constexpr std::array long_types = {PacketType::Initial, PacketType::ZeroRTT, PacketType::Handshake,
                                   PacketType::Retry};

using RetryTag = std::array<std::uint8_t, 16>;

// The limit holds only for the version spoken here. For others a length up to 255 is accepted, so
// that negotiate_version can send such ids back.
Result<Bytes> read_id(ByteReader& reader, std::uint32_t version) {
  const std::uint8_t size = TRY(reader.get_u8());
  if (version == protocol_version && size > ConnectionId::max_size)
    return fail(Error::InvalidPacket);
  return TRY(reader.get_bytes(size)).buf();
}

Result<> write_long_form(ByteWriter& writer, std::uint8_t first, std::uint32_t version, Bytes dcid,
                         Bytes scid) {
  TRY(writer.put_u8(first));
  TRY(writer.put_u32(version));
  for (Bytes id : {dcid, scid}) {
    // The cast needs ids of at most 255 bytes, which holds for those that read_id gave.
    TRY(writer.put_u8(static_cast<std::uint8_t>(id.size())));
    TRY(writer.put_bytes(id));
  }
  return {};
}

// RFC 9001 section 5.8.
Result<RetryTag> retry_integrity_tag(Bytes packet, Bytes odcid) {
  // Key and nonce are public constants of the standard, so the tag keeps nothing secret; it ties
  // the Retry to the id that the client first chose.
  static constexpr std::uint8_t key[] = {0xbe, 0x0c, 0x69, 0x0b, 0x9f, 0x66, 0x57, 0x5a,
                                         0x1d, 0x76, 0x6b, 0x54, 0xe3, 0x68, 0xc8, 0x4e};
  static constexpr std::uint8_t nonce[] = {0x46, 0x15, 0x99, 0xd3, 0x5d, 0x63,
                                           0x2b, 0xf2, 0x23, 0x98, 0x25, 0xbb};
  // The original id is not in the Retry itself, so it is put in front, after its length, for the
  // tag to cover.
  std::vector<std::uint8_t> pseudo_packet{static_cast<std::uint8_t>(odcid.size())};
  pseudo_packet.insert(pseudo_packet.end(), odcid.begin(), odcid.end());
  pseudo_packet.insert(pseudo_packet.end(), packet.begin(), packet.end());

  bssl::ScopedEVP_AEAD_CTX aead;
  RetryTag tag;
  std::size_t size = 0;
  // Nothing is encrypted: the plaintext is empty and the pseudo-packet is additional data, so the
  // output is just the 16 bytes of the tag.
  if (!EVP_AEAD_CTX_init(aead.get(), EVP_aead_aes_128_gcm(), key, sizeof key, tag.size(),
                         nullptr) ||
      !EVP_AEAD_CTX_seal(aead.get(), tag.data(), &size, tag.size(), nonce, sizeof nonce, nullptr, 0,
                         pseudo_packet.data(), pseudo_packet.size())) {
    return fail(Error::CryptoFail);
  }
  return tag;
}

}  // namespace

std::string_view to_text(PacketType type) {
  // The names go by position and must follow the order of the enum. That differs from long_types,
  // which follows the bits on the wire.
  constexpr text::EnumTable<PacketType> names{
      {"Initial", "Retry", "Handshake", "ZeroRTT", "VersionNegotiation", "Short"}};
  return names[type];
}

Result<Header> Header::from_bytes(Bytes packet, std::size_t short_dcid_size) {
  ByteReader reader(packet);
  Header header;
  const std::uint8_t first = TRY(reader.get_u8());
  // A short header carries no version or type, so the defaults of Header stay, and `key_phase`
  // stays false as its bit is still masked.
  if (!(first & long_form_bit)) {
    header.dcid = TRY(reader.get_bytes(short_dcid_size)).buf();
    header.size = reader.off();
    return header;
  }

  header.version = TRY(reader.get_u32());
  // Version 0 is tested first, as the type bits mean nothing there. Otherwise 0xc3 >> 4 & 3 is 0,
  // an Initial, and 0xf0 >> 4 & 3 is 3, a Retry.
  header.type = header.version == 0 ? PacketType::VersionNegotiation : long_types[first >> 4 & 3];
  header.dcid = TRY(read_id(reader, header.version));
  header.scid = TRY(read_id(reader, header.version));
  if (header.type == PacketType::Initial) {
    header.token = TRY(reader.get_bytes_with_varint_length()).buf();
  } else if (header.type == PacketType::Retry) {
    // Must come before the subtraction below, which would wrap with fewer than 16 bytes left. A
    // Retry's token has no length of its own: it is all that lies before the tag, and `size` ends
    // there too.
    if (reader.cap() < sizeof(RetryTag)) return fail(Error::InvalidPacket);
    header.token = TRY(reader.get_bytes(reader.cap() - sizeof(RetryTag))).buf();
  } else if (header.type == PacketType::VersionNegotiation) {
    // Whole versions only, so that the loops over `versions` end exactly at its end. An empty list
    // passes.
    if (reader.cap() % 4 != 0) return fail(Error::BufferTooShort);
    header.versions = TRY(reader.get_bytes(reader.cap())).buf();
  }
  header.size = reader.off();
  return header;
}

Result<std::size_t> Header::to_bytes(WritableBytes out, std::size_t number_size) const {
  ByteWriter writer(out);
  // `number_size` must be 1 to 4 and is stored less one: 4 bytes give the bits 11.
  // PacketKey::protect reads the size back from there.
  const auto low_bits = static_cast<std::uint8_t>(fixed_bit | (number_size - 1));
  if (type == PacketType::Short) {
    TRY(writer.put_u8(low_bits | (key_phase ? key_phase_bit : 0)));
    TRY(writer.put_bytes(dcid));
    return writer.off();
  }
  if (type == PacketType::VersionNegotiation) return fail(Error::InvalidPacket);

  // The index in long_types is the type on the wire. Only its four types get this far, so the
  // search cannot miss. A Handshake with a one-byte number gives 0x80 | 2 << 4 | 0x40 = 0xe0.
  const auto type_bits = std::ranges::find(long_types, type) - long_types.begin();
  const auto first = static_cast<std::uint8_t>(long_form_bit | type_bits << 4 | low_bits);
  TRY(write_long_form(writer, first, version, dcid, scid));
  if (type == PacketType::Initial) TRY(writer.put_varint(token.size()));
  // An Initial has the token's length in front even when the token is empty; a Retry has none, as
  // from_bytes finds the end by the tag.
  if (type == PacketType::Initial || type == PacketType::Retry) TRY(writer.put_bytes(token));
  return writer.off();
}

bool Header::offers_version(std::uint32_t wanted) const {
  ByteReader reader(versions);
  // Ends at the failed read after the last version. For other packet types the list is empty and
  // the answer is false.
  while (const auto offered = reader.get_u32()) {
    if (*offered == wanted) return true;
  }
  return false;
}

std::string Header::to_text() const {
  const std::string_view name = corvel_wire::to_text(type);
  if (type == PacketType::Short) {
    return fmt::format("{} dcid={} key_phase={}", name, text::to_hex(dcid), key_phase);
  }
  std::string line = fmt::format("{} version={:x} dcid={} scid={}", name, version,
                                 text::to_hex(dcid), text::to_hex(scid));
  if (!token.empty()) line += " token=" + text::to_hex(token);
  if (type == PacketType::VersionNegotiation) {
    line += " versions=[";
    ByteReader reader(versions);
    while (const auto offered = reader.get_u32()) {
      line += fmt::format("{:x}{}", *offered, reader.cap() > 0 ? ", " : "");
    }
    line += "]";
  }
  return line;
}

Result<std::size_t> negotiate_version(const Header& received, WritableBytes out) {
  ByteWriter writer(out);
  std::uint8_t first = 0;
  RAND_bytes(&first, 1);
  // The ids change places, since the sender's own id is now the destination. Version 0 marks the
  // packet as a negotiation, and the low six bits of the first byte stay random.
  TRY(write_long_form(writer, first | long_form_bit | fixed_bit, 0, received.scid, received.dcid));
  TRY(writer.put_u32(protocol_version));
  return writer.off();
}

Result<std::size_t> retry(const Header& received, const ConnectionId& new_scid, Bytes token,
                          WritableBytes out) {
  if (received.version != protocol_version) return fail(Error::UnknownVersion);
  const Header header{.type = PacketType::Retry,
                      .version = protocol_version,
                      .dcid = received.scid,
                      .scid = new_scid.bytes(),
                      .token = token};
  ByteWriter writer(out);
  // to_bytes wrote through a writer of its own; the skip brings this one past the same bytes, so
  // that consumed() covers the header and the tag lands behind it.
  TRY(writer.skip(TRY(header.to_bytes(out))));
  const RetryTag tag = TRY(retry_integrity_tag(writer.consumed(), received.dcid));
  TRY(writer.put_bytes(tag));
  return writer.off();
}

bool verify_retry_integrity(Bytes packet, const ConnectionId& odcid) {
  if (packet.size() < sizeof(RetryTag)) return false;
  const auto tag =
      retry_integrity_tag(packet.first(packet.size() - sizeof(RetryTag)), odcid.bytes());
  // CRYPTO_memcmp takes the same time wherever the bytes differ. A tag that could not be computed
  // counts as a mismatch.
  return tag && CRYPTO_memcmp(tag->data(), packet.last(tag->size()).data(), tag->size()) == 0;
}

std::size_t pkt_num_size(std::uint64_t number, std::uint64_t largest_acked) {
  // The min keeps the difference from wrapping when `largest_acked` is ahead of `number`.
  const std::uint64_t unacked = number - std::min(number, largest_acked) + 1;
  // One bit more than the distance needs is kept, so that the peer can tell ahead from behind. A
  // distance of 127 has 7 bits and takes 7 / 8 + 1 = 1 byte, 128 has 8 bits and takes 2.
  return std::min<std::size_t>(std::bit_width(unacked) / 8 + 1, 4);
}

std::uint64_t decode_pkt_num(std::uint64_t largest, std::uint64_t truncated, std::size_t size) {
  const std::uint64_t expected = largest + 1;
  const std::uint64_t window = std::uint64_t{1} << 8 * size;
  // Puts the received low bits under the high bits of the expected number; the result may be off
  // by one window either way.
  const std::uint64_t candidate = (expected & ~(window - 1)) | truncated;
  // With largest 254, truncated 1 and one byte, 255 is expected and the candidate is 1; 1 + 128 <=
  // 255, so the answer is 257. The half window is added on the left, since taking it from a small
  // `expected` would wrap.
  if (candidate + window / 2 <= expected && candidate + window <= octets::max_varint) {
    return candidate + window;
  }
  // With largest 255 and truncated 0xff the candidate is 511, more than 256 + 128, so the answer
  // is 255. The second condition keeps the result from falling below zero.
  if (candidate > expected + window / 2 && candidate >= window) return candidate - window;
  return candidate;
}

}  // namespace corvel_wire
