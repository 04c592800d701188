/*
 * Checks in a network of its own that learnt idle timeouts survive a run on the same address and
 * are forgotten on another. Each arrival gives the interface one address and then calls
 * note_uplink(), as a run would before it connects.
 */
#include "vayl_packet_tunnel/uplink.h"

#include "async/testing.h"
#include "edge_dialer/idle_timeout.h"
#include "platform/temporary_network.h"
#include "platform/temporary_root.h"

namespace vayl_packet_tunnel {
namespace {

using edge_dialer::IdleProtocol;
using edge_dialer::IdleTimeout;

edge_dialer::UnarmedTimeout take_timeout() {
  return edge_dialer::get_timeout_unarmed(IdleProtocol::Masque,
                                          IdleTimeout::initial(IdleProtocol::Masque));
}

ASYNC_TEST(Uplink, AnotherOneBeginsWithTheShortIdleTimeout) {
  platform::TemporaryRoot root;
  platform::TemporaryNetwork network;
  if (!network) co_return;  // making one needs root's rights
  network.run("ip link add en0 type veth peer name port; ip link set port up; ip link set en0 up");
  const std::vector<registration::VaylSocketAddrPair> edge = {{.v4 = {{192, 0, 2, 40}, 443}}};
  auto arrive_at = [&](const std::string& own) {
    network.run("ip address flush dev en0; ip address add " + own +
                "/24 dev en0; ip route add default dev en0");
    note_uplink(edge);
  };

  arrive_at("10.0.0.2");
  const auto shortest = take_timeout().timeout.effective();
  {
    // The guard is destroyed at once while still armed, which lengthens the timeout that the next
    // caller gets.
    edge_dialer::ArmedTimeoutGuard died_young(take_timeout());
  }
  arrive_at("10.0.0.2");
  EXPECT_GT(take_timeout().timeout.effective(), shortest);
  arrive_at("10.9.0.2");
  EXPECT_EQ(take_timeout().timeout.effective(), shortest);
}

}  // namespace
}  // namespace vayl_packet_tunnel
