#include "daemon_tunnel/tunnel_scenario.h"

namespace daemon_tunnel {
namespace {

struct InPlace : EachProtocol {
  // The server stays. WireGuard has no connection to lose, but a router can refuse its port.
  void break_connection() {
    if (protocol() != "wireguard") {
      bed({"edge", "hang-up"});
      return;
    }
    auto client = ip::SocketAddress::from_text(bed.tunnels().at(0).client).value();
    bed({"block", "udp", std::to_string(client.port), "reject"});
    mac.run({"ping", "-c1", "-W0.1", "203.0.113.30"});
  }
};
FOR_PROTOCOLS(InPlace, OVER_EITHER_FAMILY("wireguard"), OVER_EITHER_FAMILY("h3"),
              OVER_EITHER_FAMILY("h2"));

TEST_P(InPlace, AnotherConnectionTakesOverUntilThatHappensTooOften) {
  reconnect_conditions = {.max_retries = 1, .minimum_connection_duration = {}};
  ASSERT_EQ(connect(), "");
  ASSERT_TRUE(pings("203.0.113.30"));
  for (std::size_t round = 1; round <= 2; ++round) {
    break_connection();
    EXPECT_EQ(bed.wait_for_request("trace", round).via, "tunnel") << "the new way is checked";
    EXPECT_TRUE(mac.downloads(300'000, {round == 1 ? "-4" : "-6"}));
    ASSERT_EQ(failure(), "");
  }
  break_connection();
  EXPECT_THAT(run(tunnel->component_task_map().get_next_error()).to_debug(),
              testing::StartsWith("TunnelError(SocketRecv("));
}

}  // namespace
}  // namespace daemon_tunnel
