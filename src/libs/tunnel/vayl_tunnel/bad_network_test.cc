/*
 * Runs tunnels over networks that lose packets or carry only small ones, and checks that traffic
 * still passes. Where the path is too narrow, the outcome depends on the address family: over IPv6
 * the tunnel ends with an error, over IPv4 it stays and senders learn a smaller MTU.
 */
#include "vayl_tunnel/tunnel_scenario.h"

namespace vayl_tunnel {
namespace {

struct BadNetwork : EachProtocol {};
FOR_PROTOCOLS(BadNetwork, "wireguard", "h3", "h2");

TEST_P(BadNetwork, LosesOnePacketInTwenty) {
  bed({"lose", "5"});
  // The loss may also break an attempt to connect, so it is repeated until one succeeds.
  bed::wait_until("a tunnel", [&] { return connect().empty(); });
  EXPECT_TRUE(pings("203.0.113.30"));
  EXPECT_TRUE(pings("2001:db8:130::1"));
  EXPECT_TRUE(mac.downloads(300'000));
  EXPECT_TRUE(run(tunnel->component_task_map().try_get_error()));
}

TEST_P(BadNetwork, NarrowsUnderARunningTunnel) {
  ASSERT_EQ(connect(), "");
  bed({"mtu", "1400"});
  expect_traffic();

  // Too narrow for the largest packets, of which the router complains.
  bed({"mtu", "1300"});
  // 1252 bytes of payload, 8 of ICMP and 20 of IPv4 make 1280, which leaves 20 of the 1300 for the
  // tunnel's own headers.
  mac.run({"ping", "-c3", "-i0.2", "-W1", "-s1252", "203.0.113.30"});
  EXPECT_TRUE(pings("203.0.113.30"));
  auto alive = run(tunnel->component_task_map().try_get_error());
  EXPECT_TRUE(alive) << alive.error().to_debug();
}

struct PathMtu : TunnelScenario {};

TEST_F(PathMtu, EndsATunnelOverIpv6AndShrinksOneOverIpv4) {
  use("h3");
  configuration.enable_pmtud = true;
  bed({"mtu", "1340", "silent"});
  // With IPv4 blocked, the tunnel has to go over IPv6; further down it is the other way round.
  bed({"block", "udp", "192.0.2.40"});
  ASSERT_EQ(connect(), "");
  EXPECT_EQ(run(tunnel->component_task_map().get_next_error()).to_debug(),
            "TunnelError(Ipv6PathMtuTooLow)");

  bed({"unblock"});
  bed({"block", "udp", "2001:db8:40::1"});
  ASSERT_EQ(connect(), "");
  bed::wait_until("senders to be told of a smaller MTU", [&] {
    // Forbids fragmenting, so that a packet too big for the tunnel brings back an error from which
    // the system learns the route's MTU.
    mac.run({"ping", "-c1", "-W1", "-Mdo", "-s1252", "203.0.113.10"});
    return mac.run({"ip", "route", "get", "203.0.113.10"}).output.contains("mtu 12");
  });
  EXPECT_TRUE(mac.downloads(300'000, {"-4"}));
}

}  // namespace
}  // namespace vayl_tunnel
