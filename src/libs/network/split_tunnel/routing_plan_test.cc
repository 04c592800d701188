/*
 * Checks split tunnel decisions first as values and then in a routing table. The plain tests build
 * settings and a network by hand, turn them into an active configuration, a plan, a firewall
 * operation or routes, and compare the result. The network tests let Tunnel install the routes of
 * such a plan on a device of a test Mac and then ask the system which device a destination would
 * use. Whatever describes the network there has to be in place before Tunnel is constructed,
 * because the constructor takes its snapshot of the network once.
 */
#include "split_tunnel/routing_plan.h"

#include <gmock/gmock.h>

#include "async/testing.h"
#include "events/capture.h"
#include "network_info/collect.h"
#include "product/service_addresses.h"
#include "registration/registration.h"
#include "settings/global_configuration.h"
#include "split_tunnel/route_manager.h"
#include "test_network/test_network.h"

namespace split_tunnel {
namespace {

using settings::SplitConfig;
using test_network::address;
using test_network::Mac;
using test_network::network;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;

const std::vector api_ips = {address("192.0.2.2")};

// Describes a network with a single IPv4 interface and no resolvers; tests that need resolvers add
// them to the result. The Mac's own address may stay unspecified where the outcome does not depend
// on it.
network_info::NetworkInfo on_lan(std::string_view subnet, std::string_view gateway,
                                 std::string_view own = "0.0.0.0") {
  return {.v4_ifaces = {
              {.addr = address(own), .gateway = address(gateway), .network = network(subnet)}}};
}

settings::GlobalConfiguration with_split(SplitConfig::Mode mode,
                                         std::vector<std::string_view> ips) {
  settings::GlobalConfiguration settings;
  settings.split_config.mode = mode;
  for (auto entry : ips) settings.split_config.ips.push_back({.address = network(entry)});
  return settings;
}

TEST(ActiveSplitConfig, AnIncludeListLosesWhatMustStayOut) {
  auto settings =
      with_split(SplitConfig::Include, {"169.0.0.0/8", "10.0.0.0/8", "192.0.2.0/24", "fe80::/64"});
  // The trailing dot makes this the fully qualified spelling of the same host. It has to be
  // recognised all the same, which leaves the second host alone in the list.
  std::string vendor(product::device_management_hosts[1]);
  settings.split_config.hosts = {{.host = vendor + "."}, {.host = "wiki.corp.example"}};
  // Has to exist before the configuration is computed, since the warning is logged during that
  // call.
  events::Capture log;
  auto active = active_split_config(settings, api_ips, {}, {});
  EXPECT_THAT(active.configured_tunnel_routing().networks, ElementsAre(network("10.0.0.0/8")));
  EXPECT_THAT(active.config.hosts, ElementsAre(settings.split_config.hosts[1]));
  EXPECT_THAT(log.lines(),
              Contains(HasSubstr("Bad configuration: 169.0.0.0/8 cannot be in the include "
                                 "list because it matches required exclusion 169.254.0.0/16")));
  // An include entry that was kept must not turn up among the exclusions as well.
  EXPECT_FALSE(IpRange(active.all_excluded_ips()).contains(address("10.0.0.1")));
}

// Follows two separate grants: `local_network`, which the kind of subnet decides, and `excluded`,
// which also needs a running `lan_access_time`.
TEST(ActiveSplitConfig, GrantsNoMoreOfTheLanThanIsAllowed) {
  settings::GlobalConfiguration settings;
  // Captures the settings by reference, so each call sees the changes made to them between the
  // expectations.
  auto lan_on = [&](auto subnet, auto gateway, auto own) {
    return active_split_config(settings, {}, {}, on_lan(subnet, gateway, own)).lan;
  };
  EXPECT_TRUE(lan_on("10.1.0.0/16", "10.1.0.1", "10.1.37.5").local_network);
  EXPECT_FALSE(lan_on("198.51.100.0/24", "198.51.100.1", "198.51.100.2").local_network);
  settings.allow_unrestricted_lan_override = true;
  EXPECT_TRUE(lan_on("198.51.100.0/24", "198.51.100.1", "198.51.100.2").local_network);

  settings.lan_access_time = settings::EndTime::indefinitely();
  EXPECT_EQ(lan_on("10.1.0.0/16", "10.1.0.1", "10.1.37.5").excluded, network("10.1.37.0/24"));
  EXPECT_EQ(lan_on("10.1.0.0/28", "10.1.0.1", "10.1.0.5").excluded, network("10.1.0.0/28"));
  // The override is still set here, yet it does not extend to `excluded`: a public subnet gets no
  // access to the LAN from it.
  EXPECT_FALSE(lan_on("198.51.100.0/24", "198.51.100.1", "198.51.100.2").excluded);
  // A Mac that wakes in another network may see that before its settings have changed.
  settings.lan_access_time = settings::EndTime::after(-std::chrono::hours(1));
  EXPECT_FALSE(lan_on("10.1.0.0/16", "10.1.0.1", "10.1.37.5").excluded);
}

// A route that leaves a resolver out takes all that the same server offers away from the tunnel.
TEST(ActiveSplitConfig, RoutesSpareAResolverOnlyForThoseWhoFollowThem) {
  auto office = on_lan("10.1.0.0/16", "10.1.0.1", "10.1.37.5");
  office.dns_servers = {{address("10.9.9.9"), 53}};
  // Starts from default settings each time, so a case shows what its own change does and inherits
  // nothing from the one before.
  auto is_spared = [&](auto change) {
    settings::GlobalConfiguration settings;
    change(settings);
    return !lan_range_config(settings, office).resolvers.empty();
  };
  EXPECT_FALSE(is_spared([](auto&) {}));
  EXPECT_FALSE(is_spared([](auto& s) { s.enforce_routes = true; })) << "of the extension alone";
  EXPECT_TRUE(is_spared([](auto& s) {
    s.enforce_routes = true;
    s.tunnel_provider = settings::TunnelProvider::NetworkExtension;
  }));
  // This mode and `non_primary_dns` below are each enough alone, whereas `enforce_routes` counts
  // only together with the network extension.
  EXPECT_TRUE(is_spared([](auto& s) { s.operation_mode = settings::OperationMode::TunnelOnly; }));
  EXPECT_TRUE(is_spared([](auto& s) { s.non_primary_dns = true; }));
}

// Port 0 stands for no port. The one IPv6 address then comes back once for each port, with an
// unspecified IPv4 address as its partner. The comparison as one string also fixes the order of
// the ports.
TEST(ActiveSplitConfig, AnEndpointWithoutAPortGetsThoseOfTheProtocol) {
  settings::GlobalConfiguration settings;
  settings.override_vayl_endpoint = ip::SocketAddress{address("2001:db8::1"), 0};
  std::string listed;
  for (auto& pair : gather_override_ips(settings, registration::Registration())) {
    EXPECT_TRUE(pair.v4.address.is_unspecified());
    listed += std::to_string(pair.v6.port) + " ";
  }
  EXPECT_EQ(listed, "443 4443 8095 8443 ");
}

TEST(SplitFirewallOperation, NeverOpensTheFixedAddressesAsSubnets) {
  FixedIps fixed{.anycast_includes = {address("10.0.0.3")},
                 .fixed_excluded_ips = {address("10.0.0.2")}};
  DynamicSplitTunnelCache cache;
  // An address learnt from DNS shares the fate of the configured entry: it is allowed in exclude
  // mode and dropped in include mode.
  cache.retain_addresses(std::vector{address("203.0.113.9")});
  auto operation_for = [&](SplitConfig::Mode mode, std::string_view entry) {
    return fallback_firewall_operation({with_split(mode, {entry}).split_config, {}}, fixed, cache);
  };
  auto allowed = operation_for(SplitConfig::Exclude, "10.0.0.0/29");
  EXPECT_EQ(allowed.kind, SplitFirewallOperation::AllowSubnets);
  EXPECT_THAT(allowed.networks,
              ElementsAre(network("0.0.0.0/32"), network("10.0.0.0/31"), network("10.0.0.4/30"),
                          network("203.0.113.9/32"), network("::/128")));
  auto dropped = operation_for(SplitConfig::Include, "172.16.0.0/12");
  EXPECT_EQ(dropped.kind, SplitFirewallOperation::DropSubnets);
  EXPECT_THAT(dropped.networks, ElementsAre(network("10.0.0.2/31"), network("172.16.0.0/12"),
                                            network("203.0.113.9/32")));
}

// A strange network gives its router and its resolver whichever addresses it likes.
TEST(SplitFirewallOperation, TreatsTheRouterLikeAnyOtherAddress) {
  // The resolver is on the local subnet in every case, while the router may lie in it or far
  // outside.
  auto network_of = [](std::string_view router) {
    auto network = on_lan("10.1.2.0/24", router, "10.1.2.9");
    network.dns_servers = {{address("10.1.2.53"), 53}};
    return network;
  };
  for (auto mode : {SplitConfig::Exclude, SplitConfig::Include}) {
    for (auto router : {"10.1.2.3", "203.0.113.20"}) {
      const auto settings = mode == SplitConfig::Include
                                ? with_split(mode, {"10.0.0.0/8", "203.0.113.0/24"})
                                : with_split(mode, {"192.168.0.0/16"});
      const auto lan = lan_range_config(settings, network_of(router));
      auto routing = ActiveSplitConfig{settings.split_config, {}}.configured_tunnel_routing();
      auto plan = ConnectionRouting{.lan = lan}.plan(routing, address("192.0.2.1"));
      auto operation = split_firewall_operation(routing, plan);
      // Reads as two statements in one: an allow list must not contain the router, and a drop list
      // must contain it.
      EXPECT_NE(IpRange(operation.networks).contains(address(router)),
                operation.kind == SplitFirewallOperation::AllowSubnets);
      // A listed host that shares their addresses is held back too, but not one that is the Mac.
      EXPECT_FALSE(plan.fixed_ranges.contains(address(router)));
      EXPECT_FALSE(plan.fixed_ranges.contains(address("10.1.2.53")));
      EXPECT_TRUE(plan.fixed_ranges.contains(address("127.0.0.1")));

      const IpRange routes = tunnel_routes(plan.include_ranges, lan);
      EXPECT_EQ(routes.contains(address(router)), router == std::string_view("203.0.113.20"));
      EXPECT_TRUE(routes.contains(address("10.1.2.4")));
    }
  }
}

TEST(TunnelRoutes, LeaveTheRouterOutUnlessThePolicySinglesItOut) {
  auto routes_for = [](std::vector<std::string_view> included, std::string_view learnt) {
    auto settings = with_split(SplitConfig::Include, included);
    IpRange range;
    for (auto entry : included) range.add(network(entry));
    range.add(address(learnt));
    return tunnel_routes(range, lan_range_config(settings, on_lan("10.1.2.0/24", "10.1.2.1")));
  };
  EXPECT_FALSE(routes_for({"10.0.0.0/8"}, "10.1.2.1").contains(address("10.1.2.1")));
  EXPECT_FALSE(routes_for({"172.16.0.0/12"}, "10.1.2.1").contains(address("10.1.2.1")));
  EXPECT_TRUE(routes_for({"10.1.2.0/30"}, "10.1.2.1").contains(address("10.1.2.1")));
}

// Compares the exact JSON, so the kind of list matters as much as its entries: include mode yields
// an include list, exclude mode an exclude list.
TEST(ProviderRoutes, KeepTheGatewayOutAndNeverBeginAtTheUnspecifiedAddress) {
  auto routes_for = [&](SplitConfig::Mode mode, std::string_view entry) {
    auto settings = with_split(mode, {entry});
    ConnectionRouting context{.lan = lan_range_config(settings, on_lan("10.0.0.0/30", "10.0.0.1"))};
    auto routing = ActiveSplitConfig{settings.split_config, {}}.configured_tunnel_routing();
    auto plan = context.plan(routing, address("192.0.2.1"));
    return record::to_json(context.provider_split_routes(plan.include_ranges, routing));
  };
  EXPECT_EQ(routes_for(SplitConfig::Include, "10.0.0.0/30"),
            R"({"include":["10.0.0.0/32","10.0.0.2/31"]})");
  EXPECT_EQ(routes_for(SplitConfig::Exclude, "0.0.0.0/7"),
            R"({"exclude":["1.0.0.0/8","10.0.0.1/32","192.0.2.1/32"]})");
  // With the edge still unknown the include list has to be present and empty, which says that
  // nothing is routed yet.
  EXPECT_EQ(record::to_json(ConnectionRouting().provider_start_routes({}).split_routes),
            R"({"include":[]})");
}

// A tunnel's device with the routes of a split tunnel.
struct Tunnel {
  // The network is collected before utun0 exists, so the snapshot does not describe the tunnel
  // itself. The device is one end of a veth pair, and both ends are set up because a veth has no
  // carrier while its peer is down.
  Tunnel(Mac* on, const settings::GlobalConfiguration& settings) : mac(on) {
    auto active = active_split_config(settings, api_ips, {}, network_info::collect().value());
    mac->run("ip link add utun0 type veth peer name far; ip link set far up; ip link set utun0 up");
    ConnectionRouting context{.fixed = {.anycast_includes = {address("192.0.2.10")}},
                              .lan = active.lan};
    auto plan = context.plan(active.configured_tunnel_routing(), address("203.0.113.1"));
    auto applier = std::make_unique<DesktopRouteApplier>("utun0", active.lan);
    manager = VaylRouteManager::create(async::WatchSender(plan.include_ranges), std::move(applier))
                  .value();
  }

  // Asks the kernel for its decision and sends nothing. Without any route the output names no
  // device, so false means "not through the tunnel" and not "reachable beside it".
  bool carries(const std::string& destination) const {
    return mac->output_of("ip route get " + destination).contains("dev utun0");
  }

  Mac* mac;
  std::unique_ptr<VaylRouteManager> manager;
};

NETWORK_TEST(Routes, OfAnEarlierConnectionGoThoughTheirDeviceStays) {
  // Stays alive to the end of the test, so the old routes have to go through the second applier's
  // work and not through this object's destructor.
  Tunnel earlier(mac, with_split(SplitConfig::Exclude, {"10.0.0.0/8", "2001:db8:f::/64"}));
  IpRange range;
  range.add(network("203.0.113.16/28"));
  range.add(network("2001:db8:120::/48"));
  CO_ASSERT(DesktopRouteApplier("utun0", {}).apply(range));
  for (auto inside : {"203.0.113.17", "2001:db8:120::1"})
    EXPECT_TRUE(earlier.carries(inside)) << inside;
  for (auto outside : {"203.0.113.40", "198.51.100.1", "2001:db8:e::1"})
    EXPECT_FALSE(earlier.carries(outside)) << outside;
}

NETWORK_TEST(Routes, FollowThePlanInExcludeMode) {
  Tunnel tunnel(mac, with_split(SplitConfig::Exclude, {"10.0.0.0/8", "2001:db8:f::/64"}));
  for (auto inside :
       {"198.51.100.1", "203.0.113.2", "192.168.7.9", "192.0.2.10", "2001:db8:e::1"}) {
    EXPECT_TRUE(tunnel.carries(inside)) << inside;
  }
  for (auto outside : {"10.1.2.3", "203.0.113.1", "192.0.2.2", "192.168.7.1", "2001:db8:f::1"}) {
    EXPECT_FALSE(tunnel.carries(outside)) << outside;
  }
  // The first lies in a network that was split around the gateway.
  for (auto learnt : {"192.168.200.1", "192.168.7.10", "2001:db8:e::2"}) {
    CO_ASSERT(tunnel.manager->exclude_from_tunnel(address(learnt)));
    EXPECT_FALSE(tunnel.carries(learnt)) << learnt;
  }
  // Taking out one address must cost its neighbours nothing, and must not undo what the first plan
  // left out.
  EXPECT_TRUE(tunnel.carries("192.168.200.2") && tunnel.carries("2001:db8:e::1"));
  EXPECT_FALSE(tunnel.carries("192.168.7.1"));
}

// The system itself asks the network's resolvers then.
settings::GlobalConfiguration without_dns_proxy(settings::GlobalConfiguration settings) {
  // In this mode `lan_range_config` fills in the resolvers; with the default settings it would
  // leave them out, and the routes would not spare them.
  settings.operation_mode = settings::OperationMode::TunnelOnly;
  return settings;
}

// Only the second policy takes the local network away from its link.
NETWORK_TEST(Routes, LeaveTheResolversOfTheMacsLinksToThem) {
  // Written before the first Tunnel, whose constructor collects the network.
  mac->write("/var/db/platform/network/en0.dns", "nameserver 192.168.7.7\nnameserver fd07::1\n");
  for (std::vector<std::string_view> excluded :
       {std::vector<std::string_view>{"192.168.0.0/16"}, {"10.0.0.0/8"}}) {
    Tunnel tunnel(mac, without_dns_proxy(with_split(SplitConfig::Exclude, excluded)));
    // Leaving out one neighbour splits the IPv6 range into narrow pieces around it, which would
    // win over the link's own route. From then on fd07::1 needs an exception of its own.
    CO_ASSERT(tunnel.manager->exclude_from_tunnel(address("fd07::99")));
    for (auto outside : {"192.168.7.1", "192.168.7.7", "fd07::1"})
      EXPECT_FALSE(tunnel.carries(outside)) << outside;
    EXPECT_EQ(tunnel.carries("192.168.7.9"), excluded[0] == "10.0.0.0/8");
    // The next Tunnel adds a device of the same name, which fails while this one exists.
    mac->run("ip link delete utun0");
  }
  // Nothing splits the IPv6 range near the link here, so the link's narrower route wins unaided.
  // An exception for fd07::1 would do harm: the pieces around it would pull fd07::9 into the
  // tunnel.
  Tunnel tunnel(mac, without_dns_proxy(with_split(SplitConfig::Exclude, {})));
  EXPECT_FALSE(tunnel.carries("fd07::1") || tunnel.carries("fd07::9")) << "the link's route wins";
}

// An office's resolver stands behind the router. Nobody reaches a public one out of the tunnel.
NETWORK_TEST(Routes, LeavePrivateResolversThatTheNetworkHasNamedToTheRouter) {
  mac->write("/var/db/platform/network/en0.dns",
             "nameserver 10.9.9.9\nnameserver fd99::9\nnameserver 198.51.100.53\n");
  for (auto mode : {SplitConfig::Exclude, SplitConfig::Include}) {
    // The exclude entry touches none of the addresses below, so in that mode only the rule for
    // resolvers can keep one of them out.
    const auto settings =
        with_split(mode, {mode == SplitConfig::Include ? "10.0.0.0/8" : "203.0.113.77/32"});
    Tunnel tunnel(mac, without_dns_proxy(settings));
    EXPECT_FALSE(tunnel.carries("10.9.9.9") || tunnel.carries("fd99::9"));
    // The neighbour shows that the exception is a single address, not the resolver's network.
    EXPECT_TRUE(tunnel.carries("10.9.9.8"));
    EXPECT_EQ(tunnel.carries("198.51.100.53"), mode == SplitConfig::Exclude);
    mac->run("ip link delete utun0");
  }
  co_return;
}

NETWORK_TEST(Routes, WinOverTheLansOwnAndLeaveThemAsTheyWere) {
  // Drops link-local routes and the `linkdown` flag, which may change without any act of the
  // tunnel and would spoil the comparison at the end.
  auto table = [&] {
    return mac->output_of("(ip route; ip -6 route) | sed '/^fe80/d; s/linkdown //'");
  };
  auto settings = with_split(SplitConfig::Include, {"192.168.8.0/24", "fd08::/64", "10.0.0.0/8"});
  // Comes before the first snapshot of the table, so that the routes of this link count among
  // those to be left as they were.
  mac->add_uplink("en1", 8);
  std::string before = table();
  Tunnel tunnel(mac, settings);
  for (auto inside : {"10.1.2.3", "192.168.8.9", "fd08::9", "192.0.2.10"}) {
    EXPECT_TRUE(tunnel.carries(inside)) << inside;
  }
  EXPECT_FALSE(tunnel.carries("203.0.113.8"));
  for (auto learnt : {"203.0.113.8", "203.0.113.9"}) {
    CO_ASSERT(tunnel.manager->include_in_tunnel(address(learnt)));
    mac->run("ip route flush 203.0.113.8/32");  // gone before it makes way for the pair's
  }
  EXPECT_TRUE(tunnel.carries("203.0.113.8") && tunnel.carries("203.0.113.9"));

  // The kernel removes a device's routes along with it. A later request has to report failure and
  // leave nothing behind, and the LAN's routes must still be there, since the tunnel's stood
  // beside them and did not replace them.
  mac->run("ip link delete utun0");
  EXPECT_FALSE(tunnel.manager->include_in_tunnel(address("203.0.113.10")));
  EXPECT_EQ(table(), before);
}

}  // namespace
}  // namespace split_tunnel
