/*
 * Connects a whole tunnel on a test bed and judges it from outside: by the flows that the router
 * sees, the client's links and sockets, and how often the filter is loaded. The protocol test
 * repeats one scenario for three protocols, while the session tests choose theirs with `use`
 * before they connect. Most of the latter make a start fail at the firewall or drop it midway,
 * then look for what is left behind.
 */
#include "daemon_tunnel/test_scenario.h"
#include "firewall/test_firewall.h"

namespace daemon_tunnel {
namespace {

using testing::HasSubstr;

struct Tunnel : EachProtocol {};
FOR_PROTOCOLS(Tunnel, "wireguard", "h3", "h2");

TEST_P(Tunnel, CarriesBothFamiliesOverEitherAndLeaksNothing) {
  for (std::string blocked : {"ipv4", "ipv6"}) {
    bed({"unblock"});
    bed({"block", blocked == "ipv4" ? "192.0.2.40" : "2001:db8:40::1"});
    ASSERT_EQ(connect(), "");
    auto router = bed.watch_router();
    auto chatter = bed.chatter();
    EXPECT_EQ(tunnel->connected_peer()->address.is_v6(), blocked == "ipv4");
    EXPECT_EQ(tunnel->current_local_endpoint()->to_text(),
              blocked == "ipv4" ? "2001:db8:1::2" : "192.168.1.2");

    // Each makes an inner packet of 1280 bytes: 1252 + 8 + 20 over IPv4 and 1232 + 8 + 40 over
    // IPv6.
    EXPECT_TRUE(pings("v4.example", "1252"));
    EXPECT_TRUE(pings("v6.example", "1232"));
    expect_traffic(1'000'000);
    EXPECT_TRUE(mac.uploads(300'000, {blocked == "ipv4" ? "-4" : "-6"}));
    EXPECT_THAT(bed.tunnels(), Contains(testing::Field(&bed::Tunnel::protocol, GetParam())));
    EXPECT_GT(stats().bytes_received, 2'000'000u);
    // The router is the resolver, and outside the tunnel.
    EXPECT_THAT(router.leaks(), testing::Each(testing::Field(&bed::Flow::destination_port, 53)));
  }
  EXPECT_TRUE(run(tunnel->run_connectivity_postcheck()));
  EXPECT_EQ(tunnel->metal_info().value().metal, "77f1");
}

struct Session : TunnelScenario {};

TEST_F(Session, ReportsItsStagesAndLeavesNoDeviceAndNoWayOut) {
  use("wireguard");
  ASSERT_EQ(connect(), "");
  std::vector<std::string> stages;
  while (auto status = statuses->try_receive()) {
    std::string stage = to_debug(std::get<daemon_status::Connecting>(*status).stage);
    stages.push_back(stage.substr(0, stage.find_first_of(" (")));
  }
  // Only neighbouring repeats collapse, so a stage that came back later would still fail the
  // comparison.
  stages.erase(std::ranges::unique(stages).begin(), stages.end());
  EXPECT_THAT(stages,
              testing::ElementsAre("PerformingHappyEyeballs", "EstablishingConnection",
                                   "InitializingTunnelInterface", "ConfiguringInitialFirewall",
                                   "SettingRoutes", "ConfiguringFirewallRules"));
  EXPECT_EQ(tunnel->tunnel_name(), "utun0");
  EXPECT_THAT(tunnel->exclude_addrs(),
              testing::Contains(ip::Network(tunnel->connected_peer()->address)));

  disconnect();
  EXPECT_THAT(mac.run({"ip", "link"}).output, Not(HasSubstr("utun")));
  EXPECT_FALSE(mac.fetch("http://site.example", {"--max-time", "1"})) << "the filter stays";
}

TEST_F(Session, DoesNotReachForTheEdgeWithoutTheFirewall) {
  use("wireguard");
  mac.inside([&] { firewall_engine = {}; });
  auto router = bed.watch_router();
  EXPECT_THAT(connect(), HasSubstr("commit firewall rules"));
  EXPECT_THAT(router.flows(),
              testing::Each(testing::Field(&bed::Flow::protocol, testing::Ne("udp"))));
  EXPECT_FALSE(run(tunnel->vayl_stats()));
}

TEST_F(Session, FailsWhicheverOfItsLoadsTheFilterRefuses) {
  auto filter = std::make_shared<firewall::RecordedFilter>();
  use("wireguard", filter->open());
  const int before = filter->loads();
  ASSERT_EQ(connect(), "");
  const int loads = filter->loads() - before;
  EXPECT_EQ(loads, 2);  // the way to the edge, the device

  // With `passing` at 0 the opening of the way to the edge fails; at 1 the load after it fails,
  // when the device has already been made and must be removed.
  for (int passing = 0; passing < loads; ++passing) {
    disconnect();
    wait_for_firewall();
    filter->fail_one_load_after(passing);
    EXPECT_THAT(connect(), HasSubstr("commit firewall rules")) << passing;
    disconnect();
    EXPECT_THAT(mac.run({"ip", "link"}).output, Not(HasSubstr("utun"))) << passing;
  }
}

TEST_F(Session, ClosesItsHolesWhenItIsStoppedWhileItConnects) {
  use("race");
  bed({"block", "all"});
  auto has_holes = [&] { return mac.network_state().contains("192.0.2.40"); };
  auto connecting = start(begin_connect());
  // Stopping sooner could come before there is anything to close, and the test would prove
  // nothing.
  bed::wait_until("the holes", has_holes);
  // Dropping the task abandons the connection attempt midway.
  connecting = {};
  disconnect();
  bed::wait_until("the holes to close", [&] { return !has_holes(); });
  EXPECT_THAT(mac.run({"ss", "-Hanut"}).output, Not(HasSubstr("192.0.2.40")));
}

}  // namespace
}  // namespace daemon_tunnel
