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
                                tunnels.back().client.starts_with("[2001:db8:7::2]:"));
  });
  wait_for_protection();
}

using Ipv6Alone = Protected;
TELL_WITH(Ipv6Alone, any_protocol());

// The resolver is the router then, at an address that no policy keeps out of the tunnel.
TEST_P(Ipv6Alone, IsEnoughWithoutADnsProxy) {
  bed.set_policy(R"({"gateway_id": null})");
  enrol_for_carrier();
  mac.cli({"mode", "tunnel_only"});
  bed({"uplink", "v6only"});
  connect();
  EXPECT_FALSE(can_bypass("2001:db8:120::1"));
}

}  // namespace
}  // namespace scenarios
