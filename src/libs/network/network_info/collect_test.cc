/*
 * Checks the collector, the DNS edits, the tunnel lookup and interface binding against a test Mac
 * whose links and routes are made with ip commands and whose network-provided data comes from
 * small files. A typical test changes that setup, takes a snapshot or edits the DNS setup, and
 * compares the result with the expected text or with the resolver file. Several tests are
 * sequences in which each step relies on the state left by the one before, so their statements
 * cannot be reordered.
 */
#include "network_info/collect.h"

#include <gmock/gmock.h>

#include <atomic>
#include <thread>

#include "async/tcp.h"
#include "async/testing.h"
#include "network_info/dns_setup.h"
#include "network_info/dynamic_store.h"
#include "network_info/own_service.h"
#include "network_info/tunnel_interface.h"
#include "platform/socket_options.h"
#include "routing/links.h"
#include "test_network/test_network.h"

namespace network_info {
namespace {

using config_store::Texts;
using test_network::address;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

NETWORK_TEST(Collect, ShowsUplinksInTheOrderOfTheirRoutes) {
  mac->add_uplink("en1", 5);
  // The veth pair has no default route, so both of its ends must turn up as non-primary
  // interfaces. The shortened hardware address is expected back with two digits per byte,
  // 02:00:00:0a:0b:0c.
  mac->run("ip link add bridge0 type veth peer name vmenet0; ip link set en0 address 2:0:0:a:b:c");
  mac->write("/var/db/platform/network/en1.dns",
             "nameserver 192.168.5.1\nnameserver 192.168.7.1\n");
  // The blank before the line end belongs to the name: the expected text has "Home Net " with it,
  // so only the line break may be stripped.
  mac->write("/var/db/platform/network/en1.ssid", "Home Net \n");
  mac->write("/var/db/platform/network/en1.rssi", "-52\n");
  mac->write("/var/db/platform/network/en1.captive", "WebSheet\n");

  NetworkInfo info = (co_await collect_off_thread()).value();
  EXPECT_EQ(info.to_text(),
            "IPv4: [en1; 192.168.5.2; WiFi: Home Net ; Gateway: Some(192.168.5.1), "
            "en0; 192.168.7.2; Ethernet; Gateway: Some(192.168.7.1)]\n"
            "IPv6: [en1; fd05::2; WiFi: Home Net ; Gateway: Some(fd05::1), "
            "en0; fd07::2; Ethernet; Gateway: Some(fd07::1)]\n"
            "DNS servers:\n 192.168.5.1:53\n 192.168.7.1:53\nCaptive Network?: true\n"
            "Non-Primary Interfaces: bridge0, vmenet0\n");
  EXPECT_EQ(info.v4_ifaces[0].get_signal_strength(), -52);
  EXPECT_EQ(info.v4_ifaces[1].mac_address, "02:00:00:0a:0b:0c");
  EXPECT_EQ(info.v4_ifaces[1].network.to_text(), "192.168.7.0/24");

  mac->run_on_router("ip link set en1 down");  // as if the cable were pulled: the routes stay
  mac->run("ip link set en0 down");
  // Without a usable uplink, both names move to the non-primary set, which prints in alphabetical
  // order, and the addresses, resolvers and captive state are gone with them.
  EXPECT_EQ(collect()->to_text(),
            "Captive Network?: false\nNon-Primary Interfaces: bridge0, en0, en1, vmenet0\n");
}

NETWORK_TEST(Collect, KnowsOnWhichLinkALinkLocalResolverIs) {
  const std::string own = "fe80::9%en0";
  mac->write("/var/db/platform/network/en0.dns", "nameserver fe80::1%en0\n");
  CO_ASSERT(DynamicStore::open()->set_setup_dns("en0", {own}));
  NetworkInfo info = collect().value();
  CO_ASSERT(info.dns_servers.size() == 1);
  EXPECT_EQ(info.dns_servers[0].address, address("fe80::1"));
  EXPECT_EQ(info.dns_servers[0].scope, routing::index_of("en0"));
  // The configured resolver was written with its zone, but setup_dns holds bare addresses, so
  // "%en0" is absent here.
  EXPECT_THAT(info.setup_dns, ElementsAre(address("fe80::9")));

  // The backup is taken while the scoped resolver is configured, then overwritten and applied. The
  // zone survives only because the backup keeps the original texts instead of parsed addresses.
  RestoreDNS backup = backup_dns({"en0"}, {}).value();
  CO_ASSERT(set_dns({"en0"}, advertised_dns_targets, {}) && backup.apply());
  EXPECT_THAT(mac->read("/etc/resolv.conf"), HasSubstr("nameserver " + own + "\n"));
}

NETWORK_TEST(Collect, KeepsTheUplinkWhileATunnelsRoutesComeAndGo) {
  mac->run("ip tuntap add utun4 mode tun");
  // Taken after utun4 exists, so the idle tunnel is among the non-primary interfaces of this and
  // every later snapshot.
  const NetworkInfo calm = collect().value();
  CO_ASSERT(calm.v6_ifaces.size() == 1);

  std::atomic<bool> done = false;
  // Twenty rounds of a thousand routes each keep the routing table changing while the loop below
  // takes snapshots. The thread is joined when it goes out of scope, before the flag it writes is
  // destroyed.
  std::jthread tunnels([&] {
    mac->run(
        "for round in $(seq 20); do echo link set utun4 up;"
        "  seq -f 'route add 2001:db8:%g::/48 dev utun4' 1000; echo link set utun4 down;"
        "done | ip -batch -");
    done = true;
  });
  // Takes at least one snapshot even if the thread is done early, and stops at the first mismatch
  // instead of repeating the same failure.
  do {
    NetworkInfo info = collect().value();
    EXPECT_TRUE(info == calm) << info.to_text();
  } while (!done && !testing::Test::HasFailure());
}

NETWORK_TEST(Collect, TakesAHiddenWifiNameFromTheCurrentLease) {
  auto ssid_with_lease = [&](std::string leased) {
    mac->write("/var/db/dhcpclient/leases/en0.plist",
               "<plist><dict><key>SSID</key><string>Cafe</string><key>IPAddress</key><string>" +
                   leased + "</string></dict></plist>");
    return collect()->ssid();
  };
  // This text stands in place of the real name, which makes the collector turn to the lease file.
  mac->write("/var/db/platform/network/en0.ssid", "<redacted>");
  EXPECT_EQ(ssid_with_lease("192.168.7.2"), "Cafe");
  EXPECT_EQ(ssid_with_lease("192.168.7.3"), "");
  // A bare "<" makes the plist malformed; that has to give an empty name, not an error.
  EXPECT_EQ(ssid_with_lease("<"), "");
  co_return;
}

TEST(Collect, RanksIpv6Addresses) {
  Dictionary entity{
      {"Addresses", Texts{"fe80::1", "fd::1", "fd::2", "fd::3", "fd::4", "fd::6", "fd::5"}},
      {"PrefixLength", Texts(7, "64")},
      {"Flags", Texts{"0", "16", "256", "64", "192", "0", "0"}}};
  Texts ranked;
  for (auto& each : ranked_v6_addresses_of(entity))
    ranked.push_back(each.address.address().to_text());
  // fd::5 and fd::6 have no flags, so the address alone orders them. fe80::1 has none either but
  // comes last, as being link-local weighs more than any flag. fd::4 has the flag bit of fd::3 and
  // one more, yet ranks ahead of it, because the test for a temporary address is negated.
  EXPECT_THAT(ranked, ElementsAre("fd::5", "fd::6", "fd::4", "fd::3", "fd::2", "fd::1", "fe80::1"));
}

NETWORK_TEST(TunnelInterface, IsTheDaemonsOwnOrWhatTheExtensionSaidLast) {
  mac->run("ip tuntap add utun0 mode tun; ip link set utun0 up; ip route add 10.0.0.0/8 dev utun0");
  // A utun interface that is up and has routes is not enough; the lookup wants one tied to the
  // daemon's service or its extension.
  EXPECT_FALSE(VaylTunnelInterface::find());

  CO_ASSERT(create_service("utun0", address("100.96.0.2"), address("fd00::2"), {}));
  auto tunnel = VaylTunnelInterface::find().value();
  EXPECT_THAT(tunnel.to_text(),
              HasSubstr("Name: utun0\nInterface Addresses: IPv4: 100.96.0.2, IPv6: fd00::2\n"));
  EXPECT_TRUE(tunnel.has_route_to_ip(address("10.1.2.3")));
  EXPECT_FALSE(tunnel.has_route_to_ip(address("203.0.113.1")));
  EXPECT_TRUE(collect()->non_primary_interfaces.empty());
  CO_ASSERT(destroy_service());
  EXPECT_FALSE(VaylTunnelInterface::find());

  auto store = DynamicStore::open().value();
  auto set = [&](std::string key, Dictionary value) { store.set(key, value).value(); };
  set("Setup:/Network/Service/A.1/VPN",
      {{"NEProviderBundleIdentifier", "com.quorvane.vayl.PacketTunnel"}});
  set("State:/Network/Service/A.1/VPN", {{"Status", "2"}});
  set("State:/Network/Service/A.1/IPv4", {{"InterfaceName", "utun0"}});
  EXPECT_TRUE(VaylTunnelInterface::find());
  set("State:/Network/Service/A.1/IPv4", {});
  // The interface name is gone from the store, but the one seen by the lookup before is still used
  // while the status stays at 2.
  EXPECT_TRUE(VaylTunnelInterface::find());
  set("State:/Network/Service/A.1/VPN", {{"Status", "0"}});
  EXPECT_FALSE(VaylTunnelInterface::find());
  set("State:/Network/Service/A.1/VPN", {{"Status", "2"}});
  // The lookup at status 0 dropped the remembered name, so returning to status 2 without an
  // interface finds nothing.
  EXPECT_FALSE(VaylTunnelInterface::find());
}

NETWORK_TEST(DnsSetup, ReachesTheResolverAndIsUndoneLetterForLetter) {
  Texts domains{"corp.example", "Home.Example"};
  auto store = DynamicStore::open().value();
  Dictionary own{{"SearchDomains", Texts{"my lab", "lab.example"}}, {"Other", "kept"}};
  CO_ASSERT(store.set("Setup:/Network/Service/en0/DNS", own));
  std::string before = mac->read("/etc/resolv.conf");

  RestoreDNS backup = backup_dns({"en0"}, domains).value();
  CO_ASSERT(set_dns({"en0"}, advertised_dns_targets, domains));
  EXPECT_THAT(mac->read("/etc/resolv.conf"),
              HasSubstr("\nsearch corp.example Home.Example lab.example\nnameserver 127.0.2.2\n"
                        "nameserver 127.0.2.3\nnameserver ::ffff:7f00:202\n"));
  EXPECT_FALSE(collect()->should_reapply(advertised_dns_targets));

  CO_ASSERT(backup.apply());
  // There was no server list before, but the backup records that as an empty one and restoring
  // writes it, so the key is now present.
  own["ServerAddresses"] = Texts();
  EXPECT_EQ(store.service_setup("en0", "DNS"), own);
  EXPECT_EQ(mac->read("/etc/resolv.conf"), before);
}

NETWORK_TEST(DnsSetup, GivesBackAResolverFileThatNoNetworkGave) {
  std::string by_hand = "# mine\nnameserver 192.0.2.9\noptions ndots:2\n";
  mac->run("rm " + mac->path("/var/db/platform/network/en0.dns"));
  mac->write("/etc/resolv.conf", by_hand);
  CO_ASSERT(set_dns({"en0"}, advertised_dns_targets, {}));
  // The resolver written by hand must stay visible in snapshots while the daemon's own servers are
  // in force.
  EXPECT_THAT(collect()->non_vayl_dns_servers(), ElementsAre(address("192.0.2.9")));
  CO_ASSERT(force_clear_dns());
  EXPECT_EQ(mac->read("/etc/resolv.conf"), by_hand);
}

NETWORK_TEST_ON_THREADS(BoundSocket, LeavesThroughItsInterfaceWhereRoutesLeadElsewhere) {
  mac->run("ip tuntap add utun0 mode tun; ip link set utun0 up");
  mac->run("ip route add 203.0.113.0/24 dev utun0; ip route add 2001:db8:f::/64 dev utun0");
  for (auto [own, remote] :
       {std::pair("192.168.7.2", "203.0.113.9"), {"fd07::2", "2001:db8:f::9"}}) {
    auto socket = async::TcpSocket::open(address(own)).value();
    int descriptor = socket.descriptor().get();
    EXPECT_EQ(platform::bind_to_interface(descriptor, "").error(), std::errc::no_such_device);
    // The remote address belongs to no local interface, so there is nothing to bind to.
    EXPECT_FALSE(platform::bind_to_interface_of(descriptor, address(remote).bytes()));
    EXPECT_TRUE(platform::bind_to_interface_of(descriptor, address(own).bytes()));
    // Only the router answers; nobody reads from the tunnel.
    auto connected = co_await async::timeout(std::chrono::seconds(20),
                                             std::move(socket).connect({address(remote), 7}));
    // The outer result is empty on a timeout, the inner one holds the outcome of the connection. A
    // refusal is the success here: it proves that the packets reached the router and not the
    // tunnel.
    EXPECT_TRUE(connected && !*connected && connected->error() == std::errc::connection_refused);
  }
}

NETWORK_TEST(OwnService, AliasesComeAndGoButOnlyInTheRootsOwnNetwork) {
  // Setting the same alias twice must succeed, so callers need not check whether it is there.
  CO_ASSERT(set_localhost_alias(address("127.0.2.2")) && set_localhost_alias(address("127.0.2.2")));
  EXPECT_THAT(mac->output_of("ip address show lo"), HasSubstr("127.0.2.2/32"));
  CO_ASSERT(unset_localhost_alias(address("127.0.2.2")));
  EXPECT_THAT(mac->output_of("ip address show lo"), Not(HasSubstr("127.0.2.2")));

  // The changed label on the loopback link makes the network count as someone else's; aliases and
  // DNS edits are then refused, and the resolver file keeps its DHCP content.
  mac->run("ip link set lo alias somebody-elses");
  EXPECT_FALSE(set_localhost_alias(address("127.0.2.2")));
  EXPECT_FALSE(set_dns({"en0"}, advertised_dns_targets, {}));
  EXPECT_EQ(mac->read("/etc/resolv.conf"), test_network::dhcp_resolvers);
}

}  // namespace
}  // namespace network_info
