// A connected Mac is carried around.

#include "scenarios/protected.h"

namespace scenarios {
namespace {

using testing::StartsWith;

using Roaming = Protected;
TELL_WITH(Roaming, each_protocol());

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

}  // namespace
}  // namespace scenarios
