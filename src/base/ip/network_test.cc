/*
 * Tests that networks survive reading and writing with their host bits, that bad prefixes are
 * refused in texts and in the constructor, and that containment follows both prefix and family.
 */
#include "ip/network.h"

#include <gtest/gtest.h>

#include <stdexcept>

using ip::Address;
using ip::Network;

namespace {

Network parse(std::string_view text) {
  auto network = Network::from_text(text);
  if (!network) ADD_FAILURE() << "refused: " << text;
  return network.value_or(Network());
}

}  // namespace

TEST(Network, KeepsItsTextAndItsHostBits) {
  for (std::string_view text :
       {"10.1.2.3/8", "0.0.0.0/0", "192.0.2.1/32", "::/0", "2001:db8::1/64", "fe80::1/128"}) {
    EXPECT_EQ(parse(text).to_text(), text);
  }
  EXPECT_NE(parse("10.1.2.3/8"), parse("10.0.0.0/8"));
  EXPECT_EQ(parse("10.1.2.3/8").masked(), parse("10.0.0.0/8"));
  EXPECT_EQ(parse("172.31.255.255/12").masked(), parse("172.16.0.0/12"));
  // A prefix of 33 ends one bit into the third group, so ffff keeps its top bit alone and becomes
  // 8000.
  EXPECT_EQ(parse("2001:db8:ffff::1/33").masked(), parse("2001:db8:8000::/33"));
  EXPECT_EQ(parse("1.2.3.4/0").masked(), Network());
  EXPECT_EQ(Network(Address(10, 0, 0, 1)), parse("10.0.0.1/32"));
}

TEST(Network, RefusesWhatIsNoNetwork) {
  // 4294967304 is 2^32 + 8 and would pass as /8 if it were cut to 32 bits before the check.
  for (std::string_view text :
       {"", "/", "/8", "10.0.0.0", "10.0.0.0/", "10.0.0.0/33", "::/129", "10.0.0.0/-1",
        "10.0.0.0/8 ", "10.0.0.0/8/8", "10/8", "host/8", "10.0.0.0/4294967304"}) {
    EXPECT_FALSE(Network::from_text(text)) << text;
  }
  EXPECT_THROW(Network(Address(10, 0, 0, 0), 33), std::invalid_argument);
}

TEST(Network, ContainsAddressesAndNarrowerNetworks) {
  Network lan = parse("192.168.5.7/22");
  EXPECT_TRUE(lan.contains(Address(192, 168, 4, 0)));
  EXPECT_TRUE(lan.contains(Address(192, 168, 7, 255)));
  EXPECT_FALSE(lan.contains(Address(192, 168, 8, 0)));
  EXPECT_FALSE(parse("0.0.0.0/0").contains(Address(0, 0, 0, 0, 0, 0, 0, 1)));
  EXPECT_TRUE(parse("::/0").contains(Address(0, 0, 0, 0, 0, 0, 0, 1)));

  EXPECT_TRUE(lan.contains(lan));
  EXPECT_TRUE(lan.contains(parse("192.168.6.0/24")));
  // The address lies inside, but a prefix of 21 is shorter than 22 and so names a wider network.
  EXPECT_FALSE(lan.contains(parse("192.168.4.0/21")));
}
