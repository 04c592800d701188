/*
 * Tests Address against fixed tables of texts and, on many randomly damaged texts, against the
 * system's inet_pton(). Texts that should be valid mostly go through parse(), which reports a
 * refusal and carries on, while those that may be refused go to from_text() directly. Further
 * tests check the special ranges from inside and outside, and that order, equality and hash keep
 * the two families apart.
 */
#include "ip/address.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <unordered_set>
#include <vector>

using ip::Address;

namespace {

Address parse(std::string_view text) {
  auto address = Address::from_text(text);
  if (!address) ADD_FAILURE() << "refused: " << text;
  return address.value_or(Address());
}

}  // namespace

TEST(Address, WritesTheCanonicalForm) {
  struct Case {
    std::string_view read, written;
  };
  for (auto [read, written] : {
           Case{"0.0.0.0", "0.0.0.0"},
           Case{"192.0.2.255", "192.0.2.255"},
           Case{"::", "::"},
           Case{"::1", "::1"},
           Case{"1::", "1::"},
           Case{"2001:DB8:0:0:0:0:0:1", "2001:db8::1"},
           Case{"2001:0db8::0001", "2001:db8::1"},
           Case{"2001:db8:0:1:1:1:1:1", "2001:db8:0:1:1:1:1:1"},  // a single group stays
           Case{"2001:0:0:1:0:0:0:1", "2001:0:0:1::1"},           // the longest run goes
           Case{"2001:db8:0:0:1:0:0:1", "2001:db8::1:0:0:1"},     // the first of equal runs goes
           Case{"1:2:3:4:5:6:7::", "1:2:3:4:5:6:7:0"},
           Case{"0:0:1:2:3:4:0:0", "::1:2:3:4:0:0"},
           Case{"::ffff:192.0.2.1", "::ffff:192.0.2.1"},
           Case{"::ffff:c000:201", "::ffff:192.0.2.1"},
           Case{"::192.0.2.1", "::c000:201"},
           Case{"64:ff9b::192.0.2.33", "64:ff9b::c000:221"},
       }) {
    EXPECT_EQ(parse(read).to_text(), written);
  }
}

TEST(Address, RefusesOtherNotations) {
  for (std::string_view text : {"",
                                "1",
                                "1.2.3",
                                "1.2.3.4.5",
                                "1.2.3.256",
                                "01.2.3.4",
                                "1.2.3.00",
                                "0x1.2.3.4",
                                "1.2.3.4 ",
                                " 1.2.3.4",
                                "1..3.4",
                                "+1.2.3.4",
                                ":",
                                ":::",
                                "1:2:3:4:5:6:7",
                                "1:2:3:4:5:6:7:8:9",
                                "1:2:3:4:5:6:7:8::",
                                "::1::",
                                "12345::",
                                "1:",
                                ":1",
                                "::1:",
                                "[::1]",
                                "fe80::1%4",
                                "::1/128",
                                "::1.2.3",
                                "1:2:3:4:5:6:7:1.2.3.4",
                                "::1.2.3.4:5",
                                "g::",
                                "localhost"}) {
    auto read = Address::from_text(text);
    ASSERT_FALSE(read) << text;
    EXPECT_EQ(to_text(read.error()), "invalid IP address syntax");
  }
}

// The system's own parser is the judge of texts that are nearly addresses.
TEST(Address, AgreesWithTheSystemOnDamagedTexts) {
  const std::vector<std::string> seeds = {
      "192.0.2.17", "2001:db8::1:0:0:1",  "::ffff:192.0.2.1", "1:2:3:4:5:6:7:8", "fe80::",
      "::",         "1:2:3:4:5:6:1.2.3.4"};
  constexpr std::string_view characters = "0123456789af::::....";
  // The fixed seed gives the same texts in each run.
  std::mt19937 random(1);
  auto below = [&](std::size_t size) { return random() % size; };
  int accepted = 0;
  for (int i = 0; i < 200'000; ++i) {
    std::string text = seeds[below(seeds.size())];
    for (std::size_t edits = 1 + below(3); edits > 0; --edits) {
      // The place may be just past the last character, where erase() removes nothing and insert()
      // appends. Each of the two happens half the time, so an edit may also change nothing.
      std::size_t at = below(text.size() + 1);
      if (below(2) == 0) text.erase(at, 1);
      if (below(2) == 0) text.insert(std::min(at, text.size()), 1, characters[below(20)]);
    }
    std::array<std::uint8_t, 16> bytes{};
    // inet_pton() returns 1 for a valid text, and IPv6 is tried only when IPv4 has failed.
    bool v4 = inet_pton(AF_INET, text.c_str(), bytes.data()) == 1;
    bool v6 = !v4 && inet_pton(AF_INET6, text.c_str(), bytes.data()) == 1;
    auto address = Address::from_text(text);
    ASSERT_EQ(address.has_value(), v4 || v6) << text;
    if (!address) continue;
    ++accepted;
    // Ranges of different lengths are not equal, so this checks the family along with the bytes.
    ASSERT_TRUE(std::ranges::equal(address->bytes(), std::span(bytes).first(v4 ? 4 : 16))) << text;
    ASSERT_EQ(parse(address->to_text()), *address);
  }
  // Makes sure that the loop compared more than refusals. One edit in four changes nothing, so
  // with one to three edits about 11 percent of the texts, some 22,000, are still a valid seed.
  EXPECT_GT(accepted, 10'000);
}

TEST(Address, KnowsSpecialRanges) {
  struct Case {
    bool (Address::*query)() const;
    std::vector<std::string_view> inside, outside;
  };
  for (const auto& [query, inside, outside] : {
           Case{&Address::is_unspecified, {"0.0.0.0", "::"}, {"0.0.0.1", "::1", "::ffff:0.0.0.0"}},
           Case{&Address::is_loopback, {"127.0.0.1", "127.255.0.5", "::1"}, {"128.0.0.1", "::2"}},
           Case{&Address::is_private,
                {"10.0.0.0", "172.16.0.1", "172.31.255.255", "192.168.1.1", "fc00::1", "fdff::"},
                {"11.0.0.0", "172.15.0.1", "172.32.0.0", "192.169.0.0", "100.64.0.1", "fe00::"}},
           Case{&Address::is_link_local,
                {"169.254.1.1", "fe80::1", "febf::"},
                {"fec0::", "169.253.0.1"}},
           Case{&Address::is_multicast,
                {"224.0.0.251", "239.255.255.255", "ff02::fb"},
                {"223.255.255.255", "240.0.0.0", "fe02::"}},
       }) {
    for (std::string_view text : inside) EXPECT_TRUE((parse(text).*query)()) << text;
    for (std::string_view text : outside) EXPECT_FALSE((parse(text).*query)()) << text;
  }
}

TEST(Address, ComparesByFamilyThenByBytes) {
  std::vector<Address> ordered = {Address(1, 2, 3, 4), Address(200, 0, 0, 1), parse("::1.2.3.4"),
                                  parse("::ffff:1.2.3.4"), parse("2001:db8::")};
  EXPECT_TRUE(std::ranges::is_sorted(ordered));
  std::unordered_set<Address> set(ordered.begin(), ordered.end());
  EXPECT_EQ(set.size(), ordered.size());
  // This address is built from groups and the one in the set was read from text; hash and equality
  // must still match.
  EXPECT_TRUE(set.contains(Address(0x2001, 0xdb8, 0, 0, 0, 0, 0, 0)));
}
