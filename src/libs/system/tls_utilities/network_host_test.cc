/*
 * Checks that both factories keep the address to dial apart from the name to verify, for host
 * names, numeric addresses and text that is neither.
 */
#include "tls_utilities/network_host.h"

#include <gtest/gtest.h>

using tls_utilities::NetworkHost;
using tls_utilities::NetworkHostError;

TEST(NetworkHost, KnowsWhereToConnectAndWhomToExpect) {
  auto named = NetworkHost::from_host("probe.example.com:8443");
  EXPECT_EQ(named->address, "probe.example.com:8443");
  EXPECT_EQ(named->server_name.to_text(), "probe.example.com");
  // Without a port the text stays as it is: none is added or demanded.
  EXPECT_EQ(NetworkHost::from_host("localhost")->address, "localhost");

  auto numeric = NetworkHost::create("192.0.2.1", 443);
  EXPECT_EQ(numeric->address, "192.0.2.1:443");
  EXPECT_EQ(numeric->server_name.address(), ip::Address(192, 0, 2, 1));

  EXPECT_EQ(NetworkHost::create("a b", 443).error(), NetworkHostError::InvalidServerName);
  EXPECT_EQ(NetworkHost::from_host("[::1]:443")->server_name.address(),
            ip::Address(0, 0, 0, 0, 0, 0, 0, 1));
}
