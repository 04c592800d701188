#include "daemon_tunnel/test_scenario.h"
#include "edge_dialer/edge_tunnel_registration.h"
#include "events/capture.h"
#include "wireguard_tun/handshake_race.h"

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

// On a socket of its own, over IPv6.
async::Task<bool> shake_hands(std::shared_ptr<const registration::Registration> device) {
  ip::SocketAddress edge{ip::Address(0x2001, 0xdb8, 0x40, 0, 0, 0, 0, 1), 2408};
  auto socket = async::UdpSocket::open(edge.address).value();
  socket.connect(edge).value();
  auto known = edge_dialer::EdgeTunnelRegistration::of(*device, {});
  auto made = co_await wireguard_tun::perform_happy_eyeballs_race(
      std::move(socket), {.client_secret_key = known.client_secret_key.as_bytes(),
                          .server_public_key = known.server_public_key,
                          .peer = edge});
  co_return made.has_value();
}

struct WireguardRace : TunnelScenario {};

// The edge keeps the newest of the sessions that it is asked for, which need not be the winner's.
TEST_F(WireguardRace, OutlastsTheInitiationOfTheLoser) {
  events::Capture log("glissade");
  use("wireguard");
  bed({"block", "192.0.2.40", "reject"});  // the firewall stays open for the winner's family alone
  ASSERT_EQ(connect(), "");
  EXPECT_TRUE(mac.block_on(shake_hands(registration_)));
  EXPECT_TRUE(pings("203.0.113.30"));
  EXPECT_THAT(log.lines(), testing::Each(Not(testing::HasSubstr("KEEPALIVE + REKEY_TIMEOUT"))));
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
