#include "daemon_tunnel/tunnel_scenario.h"

namespace daemon_tunnel {
namespace {

using settings::PostQuantumSupport;

struct Handshake : EachProtocol {};
FOR_PROTOCOLS(Handshake, OVER_EITHER_FAMILY("h3"), OVER_EITHER_FAMILY("h2"));

TEST_P(Handshake, GivesUpPostQuantumOnlyWhereThatIsAllowed) {
  struct Case {
    std::string edge;
    PostQuantumSupport support;
    std::optional<bool> negotiated;  // none: no tunnel
  };
  for (auto [at_edge, support, negotiated] : {
           Case{"on", PostQuantumSupport::Enabled, true},
           {"on", PostQuantumSupport::EnabledWithDowngrades, true},
           {"on", PostQuantumSupport::Disabled, false},
           // The classic curves are always offered too, and the statistics tell what came of it.
           {"off", PostQuantumSupport::Enabled, false},
           {"broken", PostQuantumSupport::Enabled, {}},
           {"broken", PostQuantumSupport::EnabledWithDowngrades, false},
       }) {
    SCOPED_TRACE(at_edge + " " + to_debug(support));
    bed({"edge", "post-quantum", at_edge});
    configuration.post_quantum = support;
    ASSERT_EQ(connect().empty(), negotiated.has_value());
    if (!negotiated) continue;
    EXPECT_EQ(stats().tls_info.value().post_quantum_enabled, *negotiated);
    EXPECT_TRUE(pings("203.0.113.30"));
  }
}

struct Http3 : TunnelScenario {};

TEST_F(Http3, ExchangesStatisticsAndSaysGoodbye) {
  use("h3");
  ASSERT_EQ(connect(), "");
  bed::Request exchange = bed.wait_for_request("tunnel_stats");
  EXPECT_EQ(exchange.status, 200) << exchange.body;

  disconnect();
  bed::wait_until("the edge to hear of the end", [&] { return bed.tunnels().empty(); });
}

}  // namespace
}  // namespace daemon_tunnel
