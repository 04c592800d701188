#include "daemon_tunnel/test_scenario.h"

namespace daemon_tunnel {
namespace {

using testing::IsEmpty;
using testing::StartsWith;

struct Impostor : EachProtocol {};
FOR_PROTOCOLS(Impostor, "wireguard", "h3", "h2");

TEST_P(Impostor, GetsNoPacket) {
  bed({"edge", "key", "wrong"});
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

}  // namespace
}  // namespace daemon_tunnel
