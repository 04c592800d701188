/*
 * Checks the ICMP builder and parser against each other and against fixed bytes. The error cases
 * wrap a request made by echo_request in a handmade IP header, put an ICMP error header in front,
 * and expect the parser to find the identifier, sequence and destination again.
 */
#include "speedtracer/icmp_message.h"

#include <gmock/gmock.h>

namespace speedtracer {
namespace {

using Bytes = std::vector<std::uint8_t>;
using testing::ElementsAre;

Bytes operator+(Bytes a, const Bytes& b) {
  a.insert(a.end(), b.begin(), b.end());
  return a;
}

constexpr EchoId id = {.identifier = 0x1234, .sequence = 7};

// The packet of a request, to 192.0.2.1 or 2001:db8::1. The IPv4 header has an option.
Bytes packet(bool ipv6) {
  Bytes header;
  if (ipv6) {
    header.resize(40);
    header[0] = 0x60;
    header[6] = 58;
    header[24] = 0x20, header[25] = 0x01, header[26] = 0x0d, header[27] = 0xb8, header[39] = 1;
  } else {
    header.resize(24);
    // Version 4 and 6 words of 4 bytes, which matches the 24 bytes above; the last 4 are the
    // option.
    header[0] = 0x46;
    header[9] = 1;
    header[16] = 192, header[18] = 2, header[19] = 1;
  }
  return header + echo_request(ipv6, id, {});
}

TEST(IcmpMessage, RequestCarriesItsChecksum) {
  // The 16-bit words 0x0800, 0x1234, 0x0007, 0x0102 and 0x0300 add up to 0x1e3d, whose complement
  // is 0xe1c2. The odd last byte is padded with a zero.
  EXPECT_THAT(echo_request(false, id, Bytes{1, 2, 3}),
              ElementsAre(8, 0, 0xe1, 0xc2, 0x12, 0x34, 0, 7, 1, 2, 3));
}

TEST(IcmpMessage, AnswersNameTheirRequest) {
  const struct {
    const char* name;
    bool ipv6;
    Bytes start;  // of the header
    std::optional<Answer::Kind> kind;
  } cases[] = {
      {"time exceeded", false, {11, 0}, Answer::time_exceeded},
      {"fragments missing", false, {11, 1}, std::nullopt},
      {"host unreachable", false, {3, 1}, Answer::unreachable},
      {"redirect", false, {5, 0}, std::nullopt},
      {"time exceeded", true, {3, 0}, Answer::time_exceeded},
      {"no route", true, {1, 0}, Answer::unreachable},
      {"packet too big", true, {2, 0}, std::nullopt},
  };
  for (const auto& [name, ipv6, start, kind] : cases) {
    SCOPED_TRACE(name);
    // Six zero bytes complete the 8-byte ICMP header after its type and code.
    Bytes message = start + Bytes(6) + packet(ipv6);
    auto answer = parse_answer(ipv6, message);
    ASSERT_EQ(answer.has_value(), kind.has_value());
    if (!answer) continue;
    EXPECT_EQ(answer->kind, *kind);
    EXPECT_EQ(answer->request, id);
    EXPECT_EQ(answer->destination->to_text(), ipv6 ? "2001:db8::1" : "192.0.2.1");
    // The quoted request has no payload, so losing even one byte cuts into a header that the
    // parser needs. Shrinking the storage as well lets a memory checker notice reads past the end.
    while (!message.empty()) {
      message.pop_back();
      message.shrink_to_fit();
      EXPECT_FALSE(parse_answer(ipv6, message));
    }
  }
}

TEST(IcmpMessage, RepliesButNoRequests) {
  for (bool ipv6 : {false, true}) {
    Bytes message = echo_request(ipv6, id, {});
    EXPECT_FALSE(parse_answer(ipv6, message));
    // Changing the type alone makes the request a reply. The checksum no longer matches, which
    // parse_answer does not examine.
    message[0] = ipv6 ? 129 : 0;
    auto answer = parse_answer(ipv6, message);
    ASSERT_TRUE(answer);
    EXPECT_EQ(answer->kind, Answer::reply);
    EXPECT_EQ(answer->request, id);
  }
}

}  // namespace
}  // namespace speedtracer
