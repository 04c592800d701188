// A connected Mac is carried around.

#include "scenarios/protected.h"

namespace scenarios {
namespace {

using testing::StartsWith;

using Roaming = Protected;
TELL_WITH(Roaming, for_consumers_too(each_protocol()));

TEST_P(Roaming, TheTunnelFollowsTheUplink) {
  enrol_connect_and_watch();
  from_now_on(Terms::searching);  // between two networks there is none
  const auto before = bed.tunnels();
  bed({"uplink", "v6only"});
  EXPECT_THAT(wait_for_tunnel_other_than(before).client, StartsWith("[2001:db8:6::2]:"));
  wait_for_protection();

  from_now_on(Terms::tunnel_is_up);
  EXPECT_EQ(way({"--ipv4"}), "tunnel");
}

using Docking = Protected;
TELL_WITH(Docking, any_protocol());

TEST_P(Docking, HasTheTunnelTakeTheCableThoughTheWifiStaysOn) {
  enrol_connect_and_watch();
  from_now_on(Terms::between_tunnels);
  bed({"dock"});
  bed::wait_until("a tunnel over the cable", [&] {
    auto tunnels = bed.tunnels();
    return !tunnels.empty() && (tunnels.back().client.starts_with("192.168.7.2:") ||
                                tunnels.back().client.starts_with("[2001:db8:9::2]:"));
  });
  wait_for_protection();
}

// WireGuard's largest packets do not fit through these paths whole.
using NarrowPath = Protected;
TELL_WITH(NarrowPath, (std::vector<Carrier>{{"wireguard", "daemon"}, {"h3", "daemon"}}));

TEST_P(NarrowPath, CarriesLargePackets) {
  bed({"mtu", "1300"});
  bed({"block", "2001:db8:40::1"});  // over IPv6 the tunnel would end, and begin again over IPv4
  enrol_for_carrier();
  connect();
  EXPECT_TRUE(mac.uploads(300'000, {"--max-time", "20"}));
}

class LocalNetwork : public Protected {
 protected:
  // A further computer there, which is the router.
  void add_neighbour(const std::string& address) {
    EXPECT_EQ(mac.run({"nsenter", "--net=" + bed({"namespace", "router"}), "ip", "address", "add",
                       address, "dev", "lan"})
                  .status,
              0);
  }
};

using Ipv6Alone = LocalNetwork;
TELL_WITH(Ipv6Alone, any_protocol());

// The resolver is the router then, at an address that no policy keeps out of the tunnel.
TEST_P(Ipv6Alone, IsEnoughWithoutADnsProxy) {
  bed.set_policy(R"({"gateway_id": null})");
  enrol_for_carrier();
  mac.cli({"mode", "tunnel_only"});
  bed({"uplink", "v6only"});
  connect();
  EXPECT_FALSE(can_bypass("2001:db8:120::1"));

  add_neighbour("2001:db8:6::53/128");
  bed({"overwrite-resolver", "2001:db8:6::53"});
  bed::wait_until("names from the new resolver",
                  [&] { return way_to("other.example") == "tunnel"; });
}

using Neighbours = LocalNetwork;
TELL_WITH(Neighbours, any_protocol());

// Each network shows its IPv4 and IPv6 addresses one after the other. The second is wide, and only
// the part around the Mac is opened.
TEST_P(Neighbours, CanBeReachedInEachNetworkWhileTheUserHasAccess) {
  auto is_reached = [&](const std::string& address) {
    return mac.run({"ip", "route", "get", address}).output.contains("dev en0") &&
           mac.run({"ping", "-c1", "-W2", address}).status == 0;
  };
  add_neighbour("192.168.1.77/32");
  add_neighbour("10.64.37.9/32");
  bed.set_policy(R"({"exclude": [{"address": "203.0.113.77/32"}], "lan_allow_minutes": 30})");
  enrol_for_carrier();
  switch_on();
  EXPECT_FALSE(is_reached("192.168.1.77"));

  mac.cli({"override", "local-network", "allow"});
  bed::wait_until("a neighbour at home", [&] { return is_reached("192.168.1.77"); });
  bed({"uplink", "campus"});
  bed::wait_until("a neighbour on the campus", [&] { return is_reached("10.64.37.9"); });
  wait_for_protection();
  EXPECT_FALSE(is_reached("10.64.0.9"));
}

}  // namespace
}  // namespace scenarios
