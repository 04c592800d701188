/*
 * Checks packet protection, headers and packet numbers against the published samples, and that
 * damaged or malformed input is refused. The helper protect builds a packet from a header in hex
 * and seals it, and unprotect goes the receiver's way: unmask the header, restore the number, open
 * the payload. The sample tests run the helpers in both directions with fixed bytes, so an error
 * made alike on both sides would still show.
 */
#include <gtest/gtest.h>

#include "corvel_wire/packet_header.h"
#include "corvel_wire/packet_key.h"
#include "text/bytes.h"
#include "text/hex.h"

namespace corvel_wire {
namespace {

using Packet = std::vector<std::uint8_t>;
using text::to_hex;

Packet hex(std::string_view digits) { return text::from_hex(digits).value(); }

// ---- The samples of RFC 9001 appendix A ----

const Packet sample_dcid = hex("8394c8f03e515708");

Packet protect(const PacketKey& key, std::string_view header, const Packet& payload,
               std::uint64_t number) {
  Packet packet = hex(header);
  // The number stands last in the header and the low bits of the first byte tell its size less
  // one: "4200bff4" has 4 bytes, so the offset is 4 - 2 - 1 = 1.
  const std::size_t number_offset = packet.size() - (packet[0] & 3) - 1;
  packet.insert(packet.end(), payload.begin(), payload.end());
  // The key expects a whole packet, so the room for the tag must be there before the sealing.
  packet.resize(packet.size() + tag_size);
  EXPECT_TRUE(key.protect(packet, number_offset, number));
  return packet;
}

// Takes the packet by value, as unmasking and opening change it and the tests go on to use theirs.
Result<Packet> unprotect(const PacketKey& key, Packet packet, std::size_t number_offset,
                         std::uint64_t largest) {
  const auto hidden = key.unprotect_header(packet, number_offset);
  if (!hidden) return std::unexpected(hidden.error());
  const auto payload =
      key.open(packet, number_offset + hidden->number_size,
               decode_pkt_num(largest, hidden->truncated_number, hidden->number_size));
  if (!payload) return std::unexpected(payload.error());
  return Packet(payload->begin(), payload->end());
}

TEST(Samples, ClientInitial) {
  Packet payload =
      hex("060040f1010000ed0303ebf8fa56f12939b9584a3896472ec40bb863cfd3e86804fe3a47f06a2b69484c0000"
          "04130113"
          "02010000c000000010000e00000b6578616d706c652e636f6dff01000100000a00080006001d001700180010"
          "00070005"
          "04616c706e000500050100000000003300260024001d00209370b2c9caa47fbabaf4559fedba753de171fa71"
          "f50f1ce1"
          "5d43e994ec74d748002b0003020304000d0010000e0403050306030203080408050806002d00020101001c00"
          "02400100"
          "3900320408ffffffffffffffff05048000ffff07048000ffff0801100104800075300901100f088394c8f03e"
          "51570806"
          "048000ffff");
  // The zeros are padding frames. With 22 bytes of header and 16 of tag the packet reaches 1200
  // bytes, which is min_datagram_size.
  payload.resize(1162);
  const PacketKey key = PacketKey::initial(sample_dcid, false).value();
  const Packet packet = protect(key, "c300000001088394c8f03e5157080000449e00000002", payload, 2);

  // The tag vouches for all between.
  EXPECT_EQ(to_hex(Bytes(packet).first(38)),
            "c000000001088394c8f03e5157080000449e7b9aec34d1b1c98dd7689fb8ec11d242b123dc9b");
  EXPECT_EQ(to_hex(Bytes(packet).last(16)), "e221af44860018ab0856972e194cd934");
  // The packet is still protected. That does not matter to from_bytes, which reads only the parts
  // that are not masked.
  EXPECT_EQ(Header::from_bytes(packet, 0)->to_text(),
            "Initial version=1 dcid=8394c8f03e515708 scid=");
  // The number starts at 18, the 22 bytes of the header less its four.
  EXPECT_EQ(unprotect(key, packet, 18, 0), payload);
}

TEST(Samples, ServerInitial) {
  const Packet payload =
      hex("02000000000600405a020000560303eefce7f7b37ba1d1632e96677825ddf73988cfc79825df566dc5430b9a"
          "045a1200"
          "130100002e00330024001d00209d3c940d89690b84d08a60993c144eca684d1081287c834d5311bcf32bb9da"
          "1a002b00"
          "020304");
  const Packet packet =
      hex("cf000000010008f067a5502a4262b5004075c0d95a482cd0991cd25b0aac406a5816b6394100f37a1c697975"
          "54780bb3"
          "8cc5a99f5ede4cf73c3ec2493a1839b3dbcba3f6ea46c5b7684df3548e7ddeb9c3bf9c73cc3f3bded74b562b"
          "fb19fb84"
          "022f8ef4cdd93795d77d06edbb7aaf2f58891850abbdca3d20398c276456cbc42158407dd074ee");
  const PacketKey key = PacketKey::initial(sample_dcid, true).value();
  // Sealing must give these very bytes, so a change in the key derivation, the nonce, the
  // additional data or the mask shows here.
  EXPECT_EQ(protect(key, "c1000000010008f067a5502a4262b50040750001", payload, 1), packet);
  EXPECT_EQ(unprotect(key, packet, 18, 0), payload);

  for (std::size_t i = 0; i < packet.size(); ++i) {
    Packet damaged = packet;
    // One bit is flipped in each byte in turn, be it header, number, payload or tag. In the first
    // byte it turns the size of the number from 2 into 1, and opening must fail all the same.
    damaged[i] ^= 1;
    EXPECT_EQ(unprotect(key, damaged, 18, 0), fail(Error::CryptoFail)) << i;
  }
  // One byte less than the 18 + 4 + 16 = 38 that the sample needs, so unprotect_header refuses it
  // before anything is decrypted.
  EXPECT_EQ(unprotect(key, Packet(packet.begin(), packet.begin() + 37), 18, 0),
            fail(Error::BufferTooShort));
}

TEST(Samples, Retry) {
  const ConnectionId odcid = *ConnectionId::from_bytes(sample_dcid);
  const Packet packet =
      hex("ff000000010008f067a5502a4262b5746f6b656e04a265ba2eff4d829058fb3f0f2496ba");
  EXPECT_TRUE(verify_retry_integrity(packet, odcid));
  // The packet is intact, but the id it is checked against is not the one that the tag was made
  // with.
  EXPECT_FALSE(verify_retry_integrity(packet, ConnectionId()));
  // The token has no length on the wire, so this shows that the split before the last 16 bytes is
  // right.
  EXPECT_EQ(text::characters_of(Header::from_bytes(packet, 0)->token), "token");
  for (std::size_t i = 0; i < packet.size(); ++i) {
    Packet damaged = packet;
    damaged[i] ^= 1;
    EXPECT_FALSE(verify_retry_integrity(damaged, odcid)) << i;
  }
}

TEST(Samples, ChaCha20AndTheNextKey) {
  auto key_of = [](std::string_view secret) {
    return PacketKey::from_secret(Algorithm::ChaCha20_Poly1305, hex(secret)).value();
  };
  const PacketKey key = key_of("9ac312a7f877468ebe69422748ad00a15443f18203a07d6060f688f30f21632b");
  // The header holds only the low three bytes of the number, and `largest` below is one less than
  // it, so the rest can be restored. With one byte of payload the packet has 21 bytes, just the 1
  // + 4 + 16 that the sample needs.
  const Packet packet = protect(key, "4200bff4", {1}, 654360564);
  EXPECT_EQ(to_hex(packet), "4cfe4189655e5cd55c41f69080575d7999c25a5bfb");
  EXPECT_EQ(unprotect(key, packet, 1, 654360563), Packet{1});

  // The next secret makes the payload's key; that of the header stays.
  Packet updated = protect(key.derive_next().value(), "46000001", {1}, 1);
  // The old key unmasks a header that the next key masked, which works only if derive_next kept
  // the header key.
  EXPECT_TRUE(key.unprotect_header(updated, 1)->key_phase);
  // This key is made from the expected next secret directly, so it opens the payload only if
  // derive_next arrived at the same one. The payload starts at 1 + 3 = 4.
  EXPECT_TRUE(key_of("1223504755036d556342ee9361d253421a826c9ecdf3c7148684b36b714881f9")
                  .open(updated, 4, 1));
}

// ---- Headers ----

TEST(Header, RefusesWhatIsMalformed) {
  // The length byte 0x15 is 21, and all 21 bytes follow, so the refusal is for the size of the id
  // and not for missing bytes.
  const std::string id21 = "15" + std::string(42, 'a');
  // The short header has two bytes where eight are asked for. The token claims five bytes and has
  // two, the Retry has 15 bytes left for a tag of 16, and the list of versions has six bytes, no
  // multiple of four.
  const std::pair<std::string, Error::Kind> cases[] = {
      {"", Error::BufferTooShort},
      {"40aabb", Error::BufferTooShort},
      {"c000000001" + id21 + "0000", Error::InvalidPacket},
      {"c000000001000005aabb", Error::BufferTooShort},                  // the token
      {"f0000000010000" + std::string(30, '0'), Error::InvalidPacket},  // a Retry's tag
      {"80000000000000000000010000", Error::BufferTooShort},            // the versions
  };
  for (const auto& [packet, error] : cases) {
    const auto header = Header::from_bytes(hex(packet), 8);
    ASSERT_FALSE(header) << packet;
    EXPECT_EQ(header.error(), error) << packet;
  }
}

TEST(Header, AnUnknownVersionWithLongIdsIsAnswered) {
  // The same 21-byte id that version 1 refuses is accepted under an unknown version. The last byte
  // is the length of an empty token, as the type bits say Initial.
  const Packet packet = hex("c01a2a3a4a15" + std::string(42, 'a') + "01bb00");
  Packet answer(100);
  answer.resize(negotiate_version(Header::from_bytes(packet, 0).value(), answer).value());
  // The ids have changed places: the sender's "bb" is now the destination.
  EXPECT_EQ(Header::from_bytes(answer, 0)->to_text(),
            "VersionNegotiation version=0 dcid=bb scid=" + std::string(42, 'a') + " versions=[1]");
}

TEST(PacketNumber, IsAsShortAsThePeerCanRestore) {
  // The examples of RFC 9000 appendix A.
  EXPECT_EQ(pkt_num_size(0xac5c02, 0xabe8b3), 2);
  EXPECT_EQ(pkt_num_size(0xace8fe, 0xabe8b3), 3);
  EXPECT_EQ(decode_pkt_num(0xa82f30ea, 0x9b32, 2), 0xa82f9b32);

  for (std::uint64_t acked : {0ull, 200ull, 0xffffull, 0xffff'fff0ull, 1ull << 61}) {
    // The values lie on both sides of a change in size: 126 ahead takes one byte and 127 two,
    // 32766 takes two and 32767 three, and 1 << 23 takes four.
    for (std::uint64_t ahead : {1, 126, 127, 128, 32766, 32767, 1 << 23}) {
      const std::uint64_t number = acked + ahead;
      const std::size_t size = pkt_num_size(number, acked);
      const std::uint64_t truncated = number & ((1ull << 8 * size) - 1);
      // The receiver may have nothing newer than what was acknowledged, or may already be 100
      // ahead when the packet comes late; both must restore the same number.
      for (std::uint64_t largest : {acked, number + 100})
        EXPECT_EQ(decode_pkt_num(largest, truncated, size), number);
    }
  }
}

}  // namespace
}  // namespace corvel_wire
