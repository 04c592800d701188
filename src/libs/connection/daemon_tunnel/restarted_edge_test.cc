#include "daemon_tunnel/test_scenario.h"

namespace daemon_tunnel {
namespace {

struct Masque : EachProtocol {};
FOR_PROTOCOLS(Masque, OVER_EITHER_FAMILY("h3"), OVER_EITHER_FAMILY("h2"));

// Too young to be made anew in place: that is for the tunnel's owner.
TEST_P(Masque, EndsWithTheEdgeAndConnectsToTheNext) {
  ASSERT_EQ(connect(), "");
  for (auto [how, next] : {std::pair{"restart", "77f2"}, {"crash", "77f3"}}) {
    bed({"edge", how});
    EXPECT_EQ(run(tunnel->component_task_map().get_next_error()).to_failure(),
              daemon_status::ConnectionRuntimeFailure::Tunnel);
    ASSERT_EQ(connect(), "");
    EXPECT_EQ(tunnel->metal_info().value().metal, next);
  }
  expect_traffic();
}

struct Wireguard : EachProtocol {};
FOR_PROTOCOLS(Wireguard, OVER_EITHER_FAMILY("wireguard"));

TEST_P(Wireguard, FindsARestartedEdgeByItselfAndChecksTheNewWay) {
  ASSERT_EQ(connect(), "");
  ASSERT_TRUE(pings("203.0.113.30"));
  bed.restart_edge();  // whose host refuses packets meanwhile
  EXPECT_TRUE(pings("203.0.113.30"));
  EXPECT_EQ(bed.wait_for_request("trace").via, "tunnel");
  expect_traffic();
}

}  // namespace
}  // namespace daemon_tunnel
