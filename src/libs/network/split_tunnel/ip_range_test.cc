/*
 * Checks IpRange at the ends of both address families, and then under random changes against a
 * model with one bit for each address.
 */
#include "split_tunnel/ip_range.h"

#include <gtest/gtest.h>

#include <bitset>
#include <random>

#include "test_network/test_network.h"

namespace split_tunnel {
namespace {

using test_network::address;

TEST(IpRange, ReachesBothEndsOfBothFamilies) {
  IpRange all = IpRange().invert();
  EXPECT_EQ(all.to_text(), "IpRange { ipv4_range: [0.0.0.0/0], ipv6_range: [::/0] }");
  EXPECT_TRUE(all.invert().empty());
  EXPECT_FALSE(all.add(address("::1")));

  for (auto end : {"0.0.0.0", "255.255.255.255", "::", "ffff:ffff:ffff:ffff:ffff:ffff:ffff:ffff"}) {
    IpRange rest = all;
    EXPECT_TRUE(rest.remove(address(end)));
    // Taking one address out of a whole family leaves one network for each bit of its width, 32 or
    // 128; the other family, still whole, adds one.
    EXPECT_EQ(rest.networks().size(), address(end).is_v6() ? 129 : 33);
    EXPECT_EQ(rest.invert().networks(), std::vector{ip::Network(address(end))});
    EXPECT_TRUE(rest.add(address(end)));
    EXPECT_EQ(rest, all);
  }
}

TEST(IpRange, AgreesWithABitForEachAddress) {
  // The fixed seed makes a failure repeatable.
  std::mt19937 random(1);
  IpRange range;
  std::bitset<256> model;
  auto bits_of = [](const ip::Network& subnet) {
    std::bitset<256> bits;
    for (int i = 0; i < 256; ++i) bits[i] = subnet.contains(ip::Address(10, 0, 0, i));
    return bits;
  };
  for (int step = 0; step < 500; ++step) {
    // The address is not masked, so host bits are tried too. Prefixes from 25 to 32 all stay
    // within the 256 addresses of the model.
    ip::Network subnet(ip::Address(10, 0, 0, random() % 256), 25 + random() % 8);
    std::bitset<256> before = model, bits = bits_of(subnet);
    ASSERT_EQ(range.contains(subnet), (model & bits) == bits);
    bool adds = random() % 2;
    model = adds ? model | bits : model & ~bits;
    ASSERT_EQ(adds ? range.add(subnet) : range.remove(subnet), model != before);

    std::bitset<256> listed;
    for (const ip::Network& each : range.networks()) {
      ASSERT_EQ(each, each.masked());
      ASSERT_TRUE((listed & bits_of(each)).none());
      // If the network one bit shorter were in the set as a whole, the list should have had that
      // one instead.
      ASSERT_FALSE(range.contains(ip::Network(each.address(), each.prefix() - 1))) << "not merged";
      listed |= bits_of(each);
    }
    ASSERT_EQ(listed, model);
    ASSERT_EQ(range.invert().invert(), range);
  }
}

}  // namespace
}  // namespace split_tunnel
