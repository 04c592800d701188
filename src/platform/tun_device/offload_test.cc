/*
 * Tests the joining of TCP segments: Segmenter cuts one large packet, and coalesce gets the pieces
 * whole, reordered, repeated or damaged. The count in Coalesced tells how many of the packets went
 * into the joined one.
 */
#include "tun_device/offload.h"

#include <gtest/gtest.h>

#include <numeric>
#include <vector>

namespace tun_device {
namespace {

using Packet = std::vector<std::uint8_t>;

// 3,500 bytes of TCP over IPv4 in four segments, whose sequence numbers wrap.
std::vector<Packet> burst() {
  // The sequence number is 0xfffffc00, 1,024 short of the wrap. The segments start 0, 1,000, 2,000
  // and 3,000 bytes after it, so the second one crosses zero.
  Packet whole = {0x45, 0,  0, 0, 0,    1,    0x40, 0, 64, 6, 0, 0, 10,   0,    0, 1, 10, 0, 0, 2,
                  0,    80, 1, 0, 0xff, 0xff, 0xfc, 0, 0,  0, 0, 9, 0x50, 0x18, 1, 0, 0,  0, 0, 0};
  whole.resize(40 + 3500);
  std::iota(whole.begin() + 40, whole.end(), 0);
  Segmenter segmenter;
  segmenter.start({.kind = OffloadHeader::tcp_v4, .segment_size = 1000, .checksum_start = 20},
                  whole);
  std::vector<Packet> segments;
  while (!segmenter.done()) {
    auto segment = segmenter.next();
    segments.emplace_back(segment.begin(), segment.end());
  }
  return segments;
}

std::size_t joined_of(const std::vector<Packet>& packets) {
  Coalesced joined;
  coalesce(std::vector<Bytes>(packets.begin(), packets.end()), joined);
  return joined.count;
}

TEST(Coalesce, JoinsSegmentsOnlyWhileTheyContinueEachOther) {
  auto s = burst();
  ASSERT_EQ(s.size(), 4U);
  EXPECT_EQ(joined_of(s), 4U);
  EXPECT_EQ(joined_of({s[0], s[1], s[3]}), 2U);
  EXPECT_EQ(joined_of({s[1], s[0]}), 1U);
  // The repeated segment starts 500 bytes before the sequence number that would continue the
  // joined packet.
  EXPECT_EQ(joined_of({s[2], s[3], s[3]}), 2U);
}

// The system would take the damage for sound, or the segment for one of another connection.
TEST(Coalesce, LeavesOutASegmentThatWasChangedAnywhere) {
  const auto whole = burst();
  for (std::size_t at = 0; at < whole[2].size(); ++at) {
    auto segments = whole;
    segments[2][at] ^= 0x04;
    EXPECT_EQ(joined_of(segments), 2U) << at;
    // Assigning from `whole` also undoes the flipped bit. The last pass copies the full length,
    // which is no cut, hence the condition below.
    segments[2].assign(whole[2].begin(), whole[2].begin() + std::ptrdiff_t(at) + 1);
    if (segments[2] != whole[2]) EXPECT_EQ(joined_of(segments), 2U) << at;
  }
}

}  // namespace
}  // namespace tun_device
