#include "daemon_tunnel/test_scenario.h"

namespace daemon_tunnel {
namespace {

// The edge sends fragments where it must, so only uploads show whether our packets fit.
struct NarrowPath : EachProtocol {
  void expect_uploads() {
    for (std::string family : {"-4", "-6"}) EXPECT_TRUE(mac.uploads(300'000, {family})) << family;
    EXPECT_TRUE(mac.downloads(300'000));
    EXPECT_EQ(failure(), "");
  }
};

struct Http2Path : NarrowPath {};
FOR_PROTOCOLS(Http2Path, OVER_EITHER_FAMILY("h2"));

TEST_P(Http2Path, IsLeftToTcpWhenItNarrows) {
  ASSERT_EQ(connect(), "");
  bed({"mtu", "1280"});
  expect_uploads();
}

struct WireguardPath : NarrowPath {};
FOR_PROTOCOLS(WireguardPath, OVER_EITHER_FAMILY("wireguard"));

// WireGuard measures no path, so the system cuts up the datagrams that do not fit.
TEST_P(WireguardPath, CarriesLargePacketsInFragments) {
  ASSERT_EQ(connect(), "");
  bed({"mtu", over_ipv6() ? "1360" : "1340"});
  EXPECT_TRUE(pings("203.0.113.30", "1252"));

  bed({"mtu", "1280"});
  EXPECT_TRUE(pings("203.0.113.30", "1252"));
  EXPECT_EQ(failure(), "") << "although the router has complained";

  configuration.override_tunnel_mtu = 1200;
  ASSERT_EQ(connect(), "");
  expect_uploads();
}

struct Http3Path : NarrowPath {
  void wait_for_a_narrow_tunnel() {
    bed::wait_until("senders to be told of a smaller MTU", [&] {
      mac.run({"ping", "-c1", "-W1", "-Mdo", "-s1252", "203.0.113.10"});
      return mac.run({"ip", "route", "get", "203.0.113.10"})
          .output.contains(over_ipv6() ? "mtu 1199" : "mtu 1219");
    });
  }
};
FOR_PROTOCOLS(Http3Path, OVER_EITHER_FAMILY("h3"));

TEST_P(Http3Path, IsMeasuredAgainWhileTheTunnelRuns) {
  ASSERT_EQ(connect(), "");
  ASSERT_TRUE(pings("203.0.113.10", "1252"));
  bed({"mtu", "1300", "silent"});
  if (over_ipv6()) {
    EXPECT_EQ(run(tunnel->component_task_map().get_next_error()).to_debug(),
              "TunnelError(Ipv6PathMtuTooLow)");
    // As the tunnel's owner answers that. Without IPv4 a small tunnel is better than none.
    context.set(&connect_attempt::AttemptFacts::address_family_preference,
                edge::AddressFamilyPreference::PreferIpv4);
    ASSERT_EQ(connect(), "");
  } else {
    EXPECT_TRUE(mac.uploads(300'000, {"-4"})) << "begun before the next search";
  }
  wait_for_a_narrow_tunnel();
  expect_uploads();
}

TEST_P(Http3Path, CarriesPacketsOfTheMtuThatSomebodyHasSet) {
  for (std::uint64_t mtu : {1400, 1500}) {
    configuration.override_tunnel_mtu = mtu;
    ASSERT_EQ(connect(), "");
    EXPECT_TRUE(pings("203.0.113.30", "1372")) << "1400 bytes with their headers";
    EXPECT_THAT(mac.run({"ip", "link", "show", "utun0"}).output,
                testing::HasSubstr(mtu == 1400 ? "mtu 1400" : "mtu 1406"));
    expect_uploads();
  }
}

struct NarrowHttp3 : TunnelScenario {};

// TCP over IPv6 goes on sending 1280 bytes, whatever it is told later.
TEST_F(NarrowHttp3, CarriesAnUploadThatBeginsBeforeThePathIsMeasured) {
  use("h3");
  bed({"block", "2001:db8:40::1", "reject"});
  bed({"mtu", "1330", "silent"});
  ASSERT_EQ(connect(), "");
  EXPECT_TRUE(mac.uploads(300'000, {"-6", "--max-time", "10"}));
}

}  // namespace
}  // namespace daemon_tunnel
