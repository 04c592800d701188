/*
 * Blocks UDP under a live tunnel of either protocol and expects a new tunnel over HTTP/2 that
 * protects again, with a limited gap in between.
 */
#include "scenarios/protected.h"

namespace scenarios {
namespace {

using BlockedUdp = Protected;
TELL_WITH(BlockedUdp, any_protocol());

TEST_P(BlockedUdp, MovesTheTunnelToHttp2) {
  enrol_connect_and_watch();
  from_now_on(Terms::between_tunnels);
  // The tunnels are noted before the block, as the new one is recognized by not being among them.
  const auto before = bed.tunnels();
  bed({"block", "udp"});
  EXPECT_EQ(wait_for_tunnel_other_than(before).protocol, "h2");
  wait_for_protection();
  EXPECT_THAT(mac.cli({"tunnel", "stats"}), testing::HasSubstr("HTTPS via TCP"));
}

}  // namespace
}  // namespace scenarios
