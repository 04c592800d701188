/*
 * Checks reading, writing and the text of frames against one table of samples. Each sample is read
 * and written back byte for byte, tried in the other packet types, and cut off at each byte. Two
 * further tests hold forms outside the table: valid ones that are not written this way, and
 * invalid ones.
 */
#include "corvel_wire/frame.h"

#include <gtest/gtest.h>

#include "text/hex.h"

namespace corvel_wire {
namespace {

// The text of the frame, or that of the error.
std::string read(std::string_view digits, PacketType type = PacketType::Short) {
  // Named, not temporary, because the frame points into `bytes` and `ranges` until its text is
  // made.
  const auto bytes = text::from_hex(digits).value();
  Bytes payload = bytes;
  std::vector<Range> ranges;
  const auto frame = read_frame(payload, type, ranges);
  return frame ? frame_text(*frame) : frame.error().to_text();
}

struct Sample {
  std::string bytes;
  std::string_view text;
  // One letter for each type, as looked up in `IsRefusedInPacketsThatMayNotCarryIt`; empty means
  // 1-RTT only.
  std::string_view allowed_in;  // besides 1-RTT packets: Initial, Handshake, 0-RTT
};

// Bytes must be in the form that `write_frame` chooses, such as 40 02 for a length of 2 in CRYPTO,
// STREAM and DATAGRAM. Padding has to stay first, since `IsRefusedWhenCutOff` skips the first
// sample.
const Sample samples[] = {
    {"000000", "PADDING len=3", "IH0"},
    {"01", "PING", "IH0"},
    {"020a0501020103", "ACK delay=5 blocks=[2..6, 8..11] ecn_counts=None", "IH"},
    {"0300000000010203",
     "ACK delay=0 blocks=[0..1] ecn_counts=Some(EcnCounts { ect0_count: 1, ect1_count: 2, "
     "ecn_ce_count: 3 })",
     "IH"},
    {"0404410c07", "RESET_STREAM stream=4 err=10c size=7", "0"},
    {"050401", "STOP_SENDING stream=4 err=1", "0"},
    {"06094002aabb", "CRYPTO off=9 len=2", "IH"},
    {"0701aa", "NEW_TOKEN len=1", ""},
    {"0f00004002aabb", "STREAM id=0 off=0 len=2 fin=true", "0"},
    {"0e08c0000001000000004001aa", "STREAM id=8 off=4294967296 len=1 fin=false", "0"},
    {"1080010000", "MAX_DATA max=65536", "0"},
    {"110405", "MAX_STREAM_DATA stream=4 max=5", "0"},
    {"1205", "MAX_STREAMS type=bidi max=5", "0"},
    {"1305", "MAX_STREAMS type=uni max=5", "0"},
    {"1405", "DATA_BLOCKED limit=5", "0"},
    {"150405", "STREAM_DATA_BLOCKED stream=4 limit=5", "0"},
    {"1605", "STREAMS_BLOCKED type=bidi limit=5", "0"},
    {"1705", "STREAMS_BLOCKED type=uni limit=5", "0"},
    {"18020102aabb" + std::string(32, '7'),
     "NEW_CONNECTION_ID seq_num=2 retire_prior_to=1 conn_id=[aa, bb] reset_token=REDACTED", "0"},
    {"1902", "RETIRE_CONNECTION_ID seq_num=2", ""},
    {"1a0102030405060708", "PATH_CHALLENGE data=[01, 02, 03, 04, 05, 06, 07, 08]", "0"},
    {"1b0102030405060708", "PATH_RESPONSE data=[01, 02, 03, 04, 05, 06, 07, 08]", ""},
    {"1c0a060161", "CONNECTION_CLOSE err=a frame=6 reason=[61]", "IH"},
    {"1d410000", "APPLICATION_CLOSE err=100 reason=[]", "0"},
    {"1e", "HANDSHAKE_DONE", ""},
    {"314001aa", "DATAGRAM len=1", "0"},
};

TEST(Frame, IsReadAndWrittenAsItWas) {
  for (const Sample& sample : samples) {
    SCOPED_TRACE(sample.text);
    EXPECT_EQ(read(sample.bytes), sample.text);

    const auto bytes = text::from_hex(sample.bytes).value();
    Bytes payload = bytes;
    std::vector<Range> ranges;
    const Frame frame = read_frame(payload, PacketType::Short, ranges).value();
    EXPECT_TRUE(payload.empty());
    std::vector<std::uint8_t> written(wire_len(frame));
    // One byte too few must be refused. The full buffer then has to match exactly, which also
    // proves `wire_len`.
    EXPECT_EQ(write_frame(frame, WritableBytes(written).subspan(1)), fail(Error::BufferTooShort));
    EXPECT_EQ(write_frame(frame, written), bytes.size());
    EXPECT_EQ(written, bytes);
  }
}

TEST(Frame, IsRefusedInPacketsThatMayNotCarryIt) {
  for (const Sample& sample : samples) {
    for (auto [letter, type] : {std::pair{'I', PacketType::Initial},
                                {'H', PacketType::Handshake},
                                {'0', PacketType::ZeroRTT}}) {
      EXPECT_EQ(read(sample.bytes, type),
                sample.allowed_in.contains(letter) ? sample.text : "InvalidPacket")
          << letter;
    }
  }
}

TEST(Frame, IsRefusedWhenCutOff) {
  // Padding is left out because a piece of it is still a frame: 00 00 reads as "PADDING len=2".
  for (const Sample& sample : std::span(samples).subspan(1)) {
    // Two digits make a byte. Size 0 is the empty payload, where already the type is missing.
    for (std::size_t size = 0; size < sample.bytes.size(); size += 2) {
      EXPECT_EQ(read(sample.bytes.substr(0, size)), "BufferTooShort") << sample.text;
    }
  }
}

TEST(Frame, FormsThatOnlyOthersWrite) {
  // Type 0x01 in a varint of two bytes. The STREAM and DATAGRAM below have no length, so their
  // data runs to the end of the payload.
  EXPECT_EQ(read("4001"), "PING");
  EXPECT_EQ(read("0804aabbcc"), "STREAM id=4 off=0 len=3 fin=false");
  EXPECT_EQ(read("30aabb"), "DATAGRAM len=2");
}

TEST(Frame, ImpossibleOnesAreInvalid) {
  // The first three are unknown types. The last two are NEW_CONNECTION_ID with ids of 0 and 21
  // bytes; the 37 bytes behind the 21 are enough for id and token, so it is the size that is
  // refused and not a lack of bytes.
  for (const std::string& bytes : std::initializer_list<std::string>{
           "1f", "20", "32",
           "0201000002",              // a range below 0
           "02020001010000",          // a gap below 0
           "0700",                    // an empty token
           "0c00ffffffffffffffffaa",  // beyond 2^62
           "18010000" + std::string(32, '0'), "18010015" + std::string(74, '0')}) {
    EXPECT_EQ(read(bytes), "InvalidFrame") << bytes;
  }
}

}  // namespace
}  // namespace corvel_wire
