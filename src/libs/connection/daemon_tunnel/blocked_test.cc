/*
 * Checks that a connection finds another port or protocol when the network blocks the one it would
 * have used.
 */
#include "daemon_tunnel/test_scenario.h"

namespace daemon_tunnel {
namespace {

using testing::HasSubstr;

struct BlockedPort : EachProtocol {};
// HTTP/2 has only one.
FOR_PROTOCOLS(BlockedPort, OVER_EITHER_FAMILY("wireguard"), OVER_EITHER_FAMILY("h3"));

TEST_P(BlockedPort, IsPassedOver) {
  // The port that would be used if nothing were blocked. The peer connected in the end has to have
  // another.
  std::uint16_t first = protocol() == "h3" ? 443 : 2408;
  bed({"block", "udp", std::to_string(first)});
  ASSERT_EQ(connect(), "");
  EXPECT_NE(tunnel->connected_peer()->port, first);
  expect_traffic();
}

struct Blocked : EachProtocol {};
FOR_PROTOCOLS(Blocked, OVER_EITHER_FAMILY("race"));

TEST_P(Blocked, UdpLetsHttp2WinTheRace) {
  // Both addresses of the edge are blocked, as the test runs over either family.
  bed({"block", "udp", "192.0.2.40"});
  bed({"block", "udp", "2001:db8:40::1"});
  ASSERT_EQ(connect(), "");
  EXPECT_EQ(context.facts().last_tunnel_protocol, vayl_stats::TunnelConnectionProtocol::Http2);
  EXPECT_THAT(mac.network_state(),
              AllOf(HasSubstr("192.0.2.40 tcp"), Not(HasSubstr("192.0.2.40 udp"))));
  expect_traffic();
}

TEST_P(Blocked, TcpLetsHttp3WinAlsoWhenItStartsSecond) {
  context.set(&connect_attempt::AttemptFacts::protocol_race_preference,
              edge::ProtocolRacePreference::SwapPrimaryAndSecondary);
  // With nothing blocked, the swapped preference lets HTTP/2 win. This shows that HTTP/3 is the
  // second starter before TCP is blocked and it has to win.
  ASSERT_EQ(connect(), "");
  EXPECT_EQ(stats().protocol, vayl_stats::TunnelConnectionProtocol::Http2);
  bed({"block", "tcp", "443", "reject"});
  ASSERT_EQ(connect(), "");
  EXPECT_EQ(stats().protocol, vayl_stats::TunnelConnectionProtocol::Http3);
  expect_traffic();
}

}  // namespace
}  // namespace daemon_tunnel
