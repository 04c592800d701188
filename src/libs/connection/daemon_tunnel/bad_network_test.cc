/*
 * Checks that a tunnel comes up and carries pings and downloads of both IP families while the
 * network loses packets.
 */
#include "daemon_tunnel/test_scenario.h"

namespace daemon_tunnel {
namespace {

struct BadNetwork : EachProtocol {};
FOR_PROTOCOLS(BadNetwork, OVER_EITHER_FAMILY("wireguard"), OVER_EITHER_FAMILY("h3"),
              OVER_EITHER_FAMILY("h2"));

TEST_P(BadNetwork, LosesOnePacketInTwenty) {
  bed({"lose", "5"});
  // One attempt may fail from the loss alone, so connecting is repeated until it returns no error.
  bed::wait_until("a tunnel", [&] { return connect().empty(); });
  EXPECT_TRUE(pings("203.0.113.30"));
  EXPECT_TRUE(pings("2001:db8:130::1"));
  EXPECT_TRUE(mac.downloads(300'000, {"-4"}));
  EXPECT_TRUE(mac.downloads(300'000, {"-6"}));
  EXPECT_EQ(failure(), "");
}

}  // namespace
}  // namespace daemon_tunnel
