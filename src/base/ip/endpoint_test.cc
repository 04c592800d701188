/*
 * Checks that IPv6 gets brackets only with a port, and that each side of a packet may lack its
 * port independently of the other.
 */
#include "ip/endpoint.h"

#include <gtest/gtest.h>

using namespace ip;

TEST(Endpoint, BracketsIPv6OnlyBeforeAPort) {
  ip::Address v4(192, 0, 2, 1), v6(0x2001, 0xdb8, 0, 0, 0, 0, 0, 1);
  EXPECT_EQ(fmt_endpoint(v4, 443), "192.0.2.1:443");
  EXPECT_EQ(fmt_endpoint(v6, 443), "[2001:db8::1]:443");
  EXPECT_EQ(fmt_endpoint(v6, std::nullopt), "2001:db8::1");
  PacketDisplay packet{"ICMP", v4, std::nullopt, v6, 53};
  EXPECT_EQ(packet.to_text(), "ICMP 192.0.2.1 > [2001:db8::1]:53");
}
