/*
 * Checks through which interface a prepared socket leaves, on a Mac with an uplink and two tunnels
 * whose routes overlap. The hook is made for utun4, so utun5 plays a foreign VPN whose routes
 * still count. Later the uplinks change, to show that the choice follows them.
 */
#include "proxying_dns/resolver_sockets.h"

#include "async/testing.h"
#include "async/udp.h"
#include "network_info/collect.h"
#include "test_network/test_network.h"

namespace proxying_dns {
namespace {

using test_network::address;

// Tells an interface by the source address that packets have there.
std::string source_towards(const std::string& resolver,
                           network_info::NetworkInfo current = network_info::collect().value()) {
  const ip::SocketAddress server{address(resolver), 53};
  async::WatchSender network(std::move(current));
  auto socket = async::UdpSocket::open(server.address).value();
  // Comes before connect(), which settles the source address that is read below.
  auto prepared = resolver_sockets("utun4", network.subscribe())(socket.descriptor().get(), server);
  if (!prepared) return prepared.error().message();
  socket.connect(server).value();
  return async::local_address(socket.descriptor()).value().address.to_text();
}

NETWORK_TEST(ResolverSockets, LeaveAsTheyWouldWithoutTheTunnel) {
  mac->run(R"(set -e
      for n in 4 5; do
        ip tuntap add utun$n mode tun; ip link set utun$n up
        ip address add 172.16.0.$n/32 dev utun$n; ip address add fd16::$n/128 dev utun$n nodad
      done
      for taken in 10.0.0.0/9 172.20.0.0/16 192.168.7.0/25 203.0.113.0/24 fd99::/32; do
        ip route add $taken dev utun4
      done
      for of_another_vpn in 10.50.0.0/16 172.20.0.0/14; do ip route add $of_another_vpn dev utun5; done)");
  const std::string uplink = "192.168.7.2", tunnel = "172.16.0.4", other_vpn = "172.16.0.5";
  const std::map<std::string, std::string> sources = {
      {"10.9.9.9", uplink},
      {"192.168.7.53", uplink},
      {"fd99::9", "fd07::2"},
      {"10.50.0.1", other_vpn},
      {"172.20.0.1", other_vpn},
      {"203.0.113.53", tunnel},  // a public one, which the firewall keeps from the uplink
  };
  std::string named;
  for (const auto& [resolver, source] : sources) named += "nameserver " + resolver + "\n";
  mac->write("/var/db/platform/network/en0.dns", named);
  for (const auto& [resolver, source] : sources) EXPECT_EQ(source_towards(resolver), source);

  mac->add_uplink("en1", 8);
  mac->write("/var/db/platform/network/en1.dns", named);
  EXPECT_EQ(source_towards("10.9.9.9"), uplink);
  mac->run("ip link delete en0");
  EXPECT_EQ(source_towards("10.9.9.9"), "192.168.8.2");
  // Taken while en1 still exists, so the resolver still counts as one beside the tunnel. With no
  // uplink left the hook must then report an error, and not let the query slip into the tunnel.
  const auto before = network_info::collect().value();
  mac->run("ip link delete en1");
  EXPECT_EQ(source_towards("10.9.9.9", before), "No route to host");
  co_return;
}

}  // namespace
}  // namespace proxying_dns
