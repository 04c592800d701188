/*
 * Feeds hand-written socket listings to generate_bound_sockets_log and compares the names it
 * returns for two failed addresses on port 53.
 */
#include "bound_ports/bound_ports.h"

#include <gtest/gtest.h>

namespace bound_ports {
namespace {

const Addresses failed = {{ip::Address(127, 0, 2, 2), 53}, {ip::Address(127, 0, 2, 3), 53}};

TEST(BoundPorts, NamesThoseWhoHoldTheAddressOrThePortOfAllAddresses) {
  // unbound holds both failed addresses yet is expected once. The rows with another address,
  // another port, a failed address only at the remote end, or too few columns name nobody.
  std::string listing = R"(COMMAND PID USER FD TYPE DEVICE SIZE/OFF NODE NAME
unbound 10 root 3u IPv4 0x1 0t0 UDP 127.0.2.2:53
unbound 10 root 4u IPv4 0x2 0t0 TCP 127.0.2.3:53 (LISTEN)
dnsmasq 11 root 3u IPv4 0x3 0t0 UDP *:53
named 12 root 3u IPv6 0x4 0t0 UDP [::]:53
elsewhere 13 root 3u IPv4 0x5 0t0 UDP 127.0.0.1:53
otherport 14 root 3u IPv4 0x6 0t0 UDP *:5353
client 15 root 3u IPv4 0x7 0t0 UDP 127.0.0.1:4000->127.0.2.2:53
short 16 127.0.2.2:53
)";
  EXPECT_EQ(generate_bound_sockets_log(listing, failed),
            (ProcessNames{"dnsmasq", "named", "unbound"}));
}

TEST(BoundPorts, TellsNobodyFromNotKnowing) {
  EXPECT_EQ(generate_bound_sockets_log(std::string(), failed), ProcessNames{});
  // A failed command gives nullopt and not an empty list, so a caller can tell "no holders" from
  // "no answer".
  EXPECT_EQ(generate_bound_sockets_log(std::unexpected("timed out"), failed), std::nullopt);
}

}  // namespace
}  // namespace bound_ports
