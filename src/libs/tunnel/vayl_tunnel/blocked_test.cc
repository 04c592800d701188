/*
 * Blocks a port, an address or a transport in the test bed, connects, and checks which way the
 * tunnel came up and that traffic passes over it. The protocol is chosen with use() before
 * connect(), and an empty string from connect() counts as success.
 */
#include "vayl_tunnel/tunnel_scenario.h"

namespace vayl_tunnel {
namespace {

using testing::HasSubstr;

struct Blocked : TunnelScenario {};

TEST_F(Blocked, APortOfWireguardIsPassedOver) {
  use("wireguard");
  bed({"block", "udp", "2408"});
  ASSERT_EQ(connect(), "");
  EXPECT_NE(tunnel->connected_peer()->port, 2408);
  expect_traffic();
}

TEST_F(Blocked, APortOfHttp3IsPassedOver) {
  use("h3");
  bed({"block", "udp", "443"});
  ASSERT_EQ(connect(), "");
  EXPECT_NE(tunnel->connected_peer()->port, 443);
  expect_traffic();
}

TEST_F(Blocked, UdpLetsHttp2WinTheRace) {
  use("race");
  // Both families have to be closed to UDP, or HTTP/3 could still win over the other one.
  bed({"block", "udp", "192.0.2.40"});
  bed({"block", "udp", "2001:db8:40::1"});
  ASSERT_EQ(connect(), "");
  EXPECT_EQ(context.facts().last_tunnel_protocol, vayl_stats::TunnelConnectionProtocol::Http2);
  EXPECT_THAT(mac.network_state(),
              AllOf(HasSubstr("192.0.2.40 tcp"), Not(HasSubstr("192.0.2.40 udp"))));
  expect_traffic();
}

TEST_F(Blocked, TcpLetsHttp3WinAlsoWhenItStartsSecond) {
  use("race");
  context.set(&connect_attempt::AttemptFacts::protocol_race_preference,
              edge::ProtocolRacePreference::SwapPrimaryAndSecondary);
  // With nothing blocked HTTP/2 wins, which shows that the swap put it first.
  ASSERT_EQ(connect(), "");
  EXPECT_EQ(stats().protocol, vayl_stats::TunnelConnectionProtocol::Http2);
  bed({"block", "tcp", "443", "reject"});
  ASSERT_EQ(connect(), "");
  EXPECT_EQ(stats().protocol, vayl_stats::TunnelConnectionProtocol::Http3);
  expect_traffic();
}

}  // namespace
}  // namespace vayl_tunnel
