#include <gtest/gtest.h>

#include "l3forge/packet_rewrite.h"
#include "l3forge/test_packets.h"

namespace l3forge {
namespace {

constexpr ip::Address a4(192, 0, 2, 1), b4(192, 0, 2, 2);
constexpr ip::Address a6(0x2001, 0xdb8, 0, 0, 0, 0, 0, 1), b6(0x2001, 0xdb8, 0, 0, 0, 0, 0, 2);

TEST(Checksum, IsThatOfTheStandardsExample) {
  const std::uint8_t bytes[] = {0x00, 0x01, 0xf2, 0x03, 0xf4,
                                0xf5, 0xf6, 0xf7, 0x01};  // RFC 1071 section 3
  EXPECT_EQ(platform::InternetChecksum().add(std::span(bytes).first(8)).sum(), 0xddf2);
  EXPECT_EQ(platform::InternetChecksum().add(bytes).sum(), 0xdef2);
}

TEST(Checksum, OfUdpIsNeverMadeZeroNorMadeFromIt) {
  const std::uint8_t before[] = {0, 0}, after[] = {0, 1};
  std::array<std::uint8_t, 2> none = {0, 0}, one = {0, 1};
  checksum::update(checksum::Mode::udp, none, before, after);
  EXPECT_EQ(none, (std::array<std::uint8_t, 2>{0, 0}));
  EXPECT_EQ(checksum::update(checksum::Mode::udp, one, before, after), 1);
  EXPECT_EQ(one, (std::array<std::uint8_t, 2>{0xff, 0xff}));
}

TEST(Packet, IsReadThroughExtensionHeadersAndNotWhenCut) {
  TestPacket packet = tcp_segment(a6, b6, Packet::syn, {});
  packet.insert(packet.begin() + 40, {IPPROTO_TCP, 0, 0, 0, 0, 0, 0, 0});
  packet[5] += 8;
  packet[6] = IPPROTO_DSTOPTS;
  EXPECT_EQ(Packet::parse(packet)->display().to_text(),
            "TCP [2001:db8::1]:1000 > [2001:db8::2]:53");

  for (const TestPacket& whole : {packet, udp_of_size(a4, b4, 28)}) {
    for (std::size_t size = 0; size < whole.size(); ++size)
      EXPECT_FALSE(Packet::parse(std::span(whole).first(size))) << size;
  }
  packet[41] = 200;
  EXPECT_EQ(Packet::parse(packet).error(), ParseError::extension_header);

  TestPacket fragment = udp_of_size(a4, b4, 28);
  fragment[7] = 1;
  EXPECT_EQ(Packet::parse(fragment)->display().to_text(), "unknown 192.0.2.1 > 192.0.2.2");
}

TEST(ClampTcpMss, LowersTheFirstAndKeepsTheChecksum) {
  struct {
    TestPacket before, after;
    std::optional<std::uint16_t> found;
  } cases[] = {
      {{2, 4, 5, 180}, {2, 4, 4, 51}, 1460},
      {{1, 2, 4, 5, 180, 1, 1, 1}, {1, 2, 4, 4, 51, 1, 1, 1}, 1460},  // at an odd place
      {{4, 2, 2, 4, 3, 232, 2, 4, 5, 180, 0, 0}, {4, 2, 2, 4, 3, 232, 2, 4, 5, 180, 0, 0}, 1000},
      {{0, 0, 0, 0, 2, 4, 5, 180}, {0, 0, 0, 0, 2, 4, 5, 180}, std::nullopt},
      {{8, 0, 1, 1, 2, 4, 5, 180}, {8, 0, 1, 1, 2, 4, 5, 180}, std::nullopt},
      {{1, 1, 2, 4}, {1, 1, 2, 4}, std::nullopt},
  };
  for (auto [from, to] : {std::pair(a4, b4), {a6, b6}}) {
    for (const auto& [before, after, found] : cases) {
      TestPacket packet = tcp_segment(from, to, Packet::syn, before);
      EXPECT_EQ(clamp_tcp_mss(packet, 1075), found);
      EXPECT_EQ(packet, tcp_segment(from, to, Packet::syn, after));
    }
  }
}

TEST(UdpPacket, HasItsHeadersOrIsTooLong) {
  const std::uint8_t payload[] = {'h', 'i', '!'};
  EXPECT_EQ(build_udp_packet({a4, 53}, {b4, 1000}, payload, 1),
            (TestPacket{0x45, 0, 0, 31, 0, 0,  0x40, 0,   1, 17, 0xf5, 0xca, 192, 0,   2,  1,
                        192,  0, 2, 2,  0, 53, 3,    232, 0, 11, 0xee, 0x4d, 'h', 'i', '!'}));
  TestPacket large(65'508);
  EXPECT_FALSE(build_udp_packet({a4, 53}, {b4, 1000}, large, 1));
  EXPECT_EQ(transport_checksum(*build_udp_packet({a6, 53}, {b6, 1000}, large, 1)), 0);
}

}  // namespace
}  // namespace l3forge
