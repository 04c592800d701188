/*
 * Sets tunnels against an edge with the wrong key and against edges that restart or crash. With
 * the wrong key the connection must fail, with no tunnel and no flows at the router beyond those
 * allowed. A MASQUE tunnel reports a runtime failure and a new connect() follows, while a
 * WireGuard tunnel must carry traffic again without one.
 */
#include "vayl_tunnel/tunnel_scenario.h"

namespace vayl_tunnel {
namespace {

using testing::IsEmpty;
using testing::StartsWith;

struct Impostor : EachProtocol {};
FOR_PROTOCOLS(Impostor, "wireguard", "h3", "h2");

TEST_P(Impostor, GetsNoPacket) {
  bed({"edge", "key", "wrong"});
  // Watching starts before connect(), so that flows during the attempt are seen too.
  auto router = bed.watch_router();
  auto chatter = bed.chatter();
  EXPECT_THAT(connect(), StartsWith("HappyEyeballsFailure("));
  EXPECT_THAT(bed.tunnels(), IsEmpty());
  EXPECT_THAT(bed.requests("tunnel"), IsEmpty());
  EXPECT_FALSE(tunnel->tunnel_name());
  // The router is the resolver, and the filter lets all of ICMPv6 pass.
  for (const bed::Flow& flow : router.leaks())
    EXPECT_TRUE(flow.destination_port == 53 || (flow.protocol == "icmp" && flow.source.is_v6()))
        << to_debug(flow);
}

struct Masque : EachProtocol {};
FOR_PROTOCOLS(Masque, "h3", "h2");

// Too young to be made anew in place: that is for the tunnel's owner.
TEST_P(Masque, EndsWithTheEdgeAndConnectsToTheNext) {
  ASSERT_EQ(connect(), "");
  // The second round breaks the tunnel that the first one made, so each ends at a different metal.
  for (auto [how, next] : {std::pair{"restart", "77f2"}, {"crash", "77f3"}}) {
    bed({"edge", how});
    EXPECT_EQ(run(tunnel->component_task_map().get_next_error()).to_failure(),
              daemon_status::ConnectionRuntimeFailure::Tunnel);
    ASSERT_EQ(connect(), "");
    EXPECT_EQ(tunnel->metal_info().value().metal, next);
    expect_traffic();
  }
}

struct Wireguard : TunnelScenario {};

TEST_F(Wireguard, FindsARestartedEdgeByItselfAndChecksTheNewWay) {
  use("wireguard");
  ASSERT_EQ(connect(), "");
  ASSERT_TRUE(pings("203.0.113.30"));
  bed.restart_edge();
  EXPECT_TRUE(pings("203.0.113.30"));
  // The request must arrive through the tunnel, which a ping alone would not tell.
  EXPECT_EQ(bed.wait_for_request("trace").via, "tunnel");
  expect_traffic();
}

}  // namespace
}  // namespace vayl_tunnel
