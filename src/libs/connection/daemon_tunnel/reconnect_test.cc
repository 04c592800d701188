/*
 * Disturbs a running tunnel from the edge or the router and checks that traffic goes on without a
 * second `connect`, over a new connection in place or over the same one.
 */
#include "daemon_tunnel/test_scenario.h"

namespace daemon_tunnel {
namespace {

struct InPlace : EachProtocol {};
FOR_PROTOCOLS(InPlace, OVER_EITHER_FAMILY("h3"), OVER_EITHER_FAMILY("h2"));

TEST_P(InPlace, AnotherConnectionTakesOverUntilThatHappensTooOften) {
  // With one retry and no minimum duration, two hang-ups in a row are survived and the third ends
  // the tunnel.
  reconnect_conditions = {.max_retries = 1, .minimum_connection_duration = {}};
  ASSERT_EQ(connect(), "");
  ASSERT_TRUE(pings("203.0.113.30"));
  for (std::size_t round = 1; round <= 2; ++round) {
    bed({"edge", "hang-up"});  // the server stays
    EXPECT_EQ(bed.wait_for_request("trace", round).via, "tunnel") << "the new way is checked";
    EXPECT_TRUE(mac.downloads(300'000, {round == 1 ? "-4" : "-6"}));
    ASSERT_EQ(failure(), "");
  }
  bed({"edge", "hang-up"});
  EXPECT_THAT(run(tunnel->component_task_map().get_next_error()).to_debug(),
              testing::StartsWith("TunnelError(SocketRecv("));
}

struct Datagrams : EachProtocol {};
FOR_PROTOCOLS(Datagrams, OVER_EITHER_FAMILY("wireguard"), OVER_EITHER_FAMILY("h3"));

// Anybody can forge the router's answer.
TEST_P(Datagrams, GoOnAfterARouterHasRefusedSome) {
  ASSERT_EQ(connect(), "");
  ASSERT_TRUE(pings("203.0.113.30"));
  // The edge's view of the client names the UDP port to refuse; finding it unchanged afterwards
  // shows that the same connection went on.
  const std::string client = bed.tunnels().at(0).client;
  bed({"block", "udp", std::to_string(ip::SocketAddress::from_text(client).value().port),
       "reject"});
  mac.run({"ping", "-c3", "-i0.2", "-W0.1", "203.0.113.30"});
  bed({"unblock"});
  EXPECT_TRUE(pings("203.0.113.30"));
  EXPECT_EQ(bed.tunnels().at(0).client, client);
  EXPECT_EQ(failure(), "");
}

}  // namespace
}  // namespace daemon_tunnel
