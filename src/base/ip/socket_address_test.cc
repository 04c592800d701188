/*
 * Tests the text form of SocketAddress and its way through Sockaddr, the latter both in memory and
 * through real sockets on the loopback addresses. The socket test needs a system that lets it
 * bind, and is skipped where IPv6 cannot be bound.
 */
#include "ip/socket_address.h"

#include <gtest/gtest.h>
#include <netinet/in.h>
#include <unistd.h>

#include "ip/sockaddr.h"

using ip::Address;
using ip::SocketAddress;

TEST(SocketAddress, WritesAndReadsBothFamilies) {
  Address link_local(0xfe80, 0, 0, 0, 0, 0, 0, 1);
  struct Case {
    SocketAddress address;
    std::string_view text;
  };
  for (const auto& [address, text] : {
           Case{{Address(192, 0, 2, 1), 443}, "192.0.2.1:443"},
           Case{{Address(), 0}, "0.0.0.0:0"},
           Case{{link_local, 65535}, "[fe80::1]:65535"},
           Case{{link_local, 53, 4}, "[fe80::1%4]:53"},
       }) {
    EXPECT_EQ(address.to_text(), text);
    // Comparing the whole structure covers the scope too, which must come back as 0 where the text
    // has none.
    EXPECT_EQ(SocketAddress::from_text(text), address);
  }
}

TEST(SocketAddress, RefusesOtherNotations) {
  for (std::string_view text :
       {"", ":", "192.0.2.1", "192.0.2.1:", "192.0.2.1:65536", "192.0.2.1:-1", "192.0.2.1:80 ",
        "[192.0.2.1]:80", "fe80::1:80", "[fe80::1]", "[fe80::1]80", "[fe80::1%]:80",
        "[fe80::1%en0]:80", "[]:80", "host:80"}) {
    auto read = SocketAddress::from_text(text);
    ASSERT_FALSE(read) << text;
    EXPECT_EQ(to_text(read.error()), "invalid socket address syntax");
  }
}

TEST(Sockaddr, SurvivesTheSystem) {
  for (Address loopback : {Address(127, 0, 0, 1), Address(0, 0, 0, 0, 0, 0, 0, 1)}) {
    int socket = ::socket(loopback.is_v6() ? AF_INET6 : AF_INET, SOCK_DGRAM, 0);
    // Port 0 lets the system choose a free port, which is why a port other than 0 is expected
    // below.
    ip::Sockaddr wanted(SocketAddress{loopback, 0});
    int bound = ::bind(socket, wanted.get(), wanted.size);
    // Starts with the full size of the storage as the room on offer; getsockname() replaces it
    // with the length of the address.
    ip::Sockaddr given;
    ::getsockname(socket, given.get(), &given.size);
    ::close(socket);
    // The socket is closed by now, so neither the skip nor a failed assertion leaves it open.
    if (bound != 0 && loopback.is_v6()) GTEST_SKIP() << "this machine has no IPv6";
    ASSERT_EQ(bound, 0);
    ASSERT_TRUE(given.address());
    EXPECT_EQ(given.address()->address, loopback);
    EXPECT_NE(given.address()->port, 0);
  }
}

TEST(Sockaddr, KeepsEveryPart) {
  // 4660 is 0x1234, whose two bytes differ, so a port in the wrong byte order would show.
  SocketAddress scoped{Address(0xfe80, 0, 0, 0, 0, 0, 0, 1), 4660, 7};
  EXPECT_EQ(ip::Sockaddr(scoped).address(), scoped);
  EXPECT_EQ(reinterpret_cast<const sockaddr_in6*>(ip::Sockaddr(scoped).get())->sin6_port,
            htons(4660));

  ip::Sockaddr local;
  local.storage.ss_family = AF_UNIX;
  EXPECT_EQ(local.address(), std::nullopt);
  ip::Sockaddr cut(scoped);
  // The family still says IPv6, but the size is now too short for sockaddr_in6, so no address may
  // be read.
  cut.size = sizeof(sockaddr_in);
  EXPECT_EQ(cut.address(), std::nullopt);
}
