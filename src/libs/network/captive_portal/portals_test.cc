// Each kind of network that the test bed can be, with the real detections.

#include <gmock/gmock.h>

#include "bed/scenario.h"
#include "captive_portal/connectivity.h"
#include "captive_portal/detection.h"

namespace captive_portal {
namespace {

using testing::StartsWith;

// Runs the real detections on the bed's machine. bed() sets the kind of network, and block_on lets
// plain test code wait for a task.
class Portals : public bed::Scenario {
 protected:
  Verdict check(Config config = {}) {
    return mac.block_on(check_captive_portal(std::move(config)));
  }

  // The outcome of one detection, without a time limit.
  std::string outcome_of(std::string_view type, const Config& config = {}) {
    // Builds all detections but runs only the one that matches. The text for an unknown type
    // equals no expected outcome, so a misspelt type fails the test.
    for (const auto& detection : SupportedDetections::get_all(config)) {
      if (detection.detection_type == type) return to_debug(mac.block_on(run(detection)));
    }
    return "no such detection";
  }

  static Config bound_to_en0() {
    network_info::NetworkInfo network;
    network.v4_ifaces.emplace_back().addr = ip::Address(192, 168, 1, 2);
    return {.network_info = network, .use_primary_interface = true};
  }

  // Leaves out os-detected, which answers from the snapshot without sending a probe.
  const std::vector<const char*> probing_types = {"legacy", "http-redirect", "no-dns",
                                                  "expected-content", "third-party"};
};

TEST_F(Portals, NoneIsFoundOnAnOpenNetwork) {
  for (const char* type : probing_types)
    EXPECT_EQ(outcome_of(type), "Ok(NoCaptivePortalDetected)") << type;
  EXPECT_EQ(mac.block_on(check_connectivity({})).to_debug(), "ChecksSuccessful");

  // The network is still open, so only the flag in the snapshot can yield this portal. The
  // verdicts of the other detections, "no portal", do not outweigh it.
  network_info::NetworkInfo noticed;
  noticed.captive_network = true;
  EXPECT_EQ(to_debug(check({noticed})), "Ok(DetectedPortal(OsDetectedCaptivePortal))");
}

TEST_F(Portals, OneThatRedirectsIsFoundWithItsHostUntilTheLogin) {
  bed({"portal", "redirect"});
  Verdict verdict = check();
  ASSERT_TRUE(is_portal(verdict)) << to_debug(verdict);
  std::string portal = (*verdict)->redirect_location.value();

  EXPECT_THAT(mac.fetch((*verdict)->trigger_url, {"-L"}).value_or(""),
              testing::HasSubstr("Welcome"));
  EXPECT_EQ(mac.fetch("http://" + portal + "/login", {"-d", ""}), "You are online.\n");
  // The login has opened the network, so the very check that found the portal now finds none.
  EXPECT_EQ(to_debug(check()), "Ok(NoCaptivePortalDetected)");
}

TEST_F(Portals, OnesThatReplacePagesOrNamesAreFound) {
  for (const char* kind : {"content", "dns"}) {
    bed({"portal", kind});
    Verdict verdict = check();
    ASSERT_TRUE(is_portal(verdict)) << kind << ": " << to_debug(verdict);
    EXPECT_THAT((*verdict)->trigger_url, StartsWith("http://"));
    // These portals answer in place of the real host and send nobody on, so the run ends only
    // after its last detection.
    EXPECT_FALSE((*verdict)->redirect_location);
  }
  // Only here does HTTPS fail at once, so that the oldest detection gets to plain HTTP in time.
  EXPECT_THAT(outcome_of("legacy"), StartsWith("Ok(DetectedPortal(CaptivePortal"));
  // The bed is still the "dns" one from the loop's last round. The answer is true because a portal
  // is a verdict without an error.
  EXPECT_TRUE(mac.block_on(check_connectivity({})).should_reconnect());
}

TEST_F(Portals, InterceptedTlsIsNoPortalButNoNetworkToConnectOn) {
  bed({"portal", "tls"});
  auto result = mac.block_on(check_connectivity({}));
  // Plain HTTP is untouched here, so the legacy detection sees a 204 after HTTPS has failed. The
  // other detections find no portal, and an error takes precedence over that.
  EXPECT_EQ(result.to_debug(), "CaptivePortalDetectionFailed(NoHttpsConnectivity)");
  EXPECT_FALSE(result.should_reconnect());
}

TEST_F(Portals, WithoutANetworkNothingIsDecided) {
  bed({"uplink", "none"});
  // Asks for an error, not for the absence of a portal: "no portal" would be a value and fail this
  // line.
  EXPECT_FALSE(check());
  EXPECT_EQ(outcome_of("legacy"), "Err(NoDnsConnectivity)");
  EXPECT_EQ(outcome_of("no-dns"), "Err(BadNetwork)");
}

TEST_F(Portals, BoundProbesPassRoutesThatLeadElsewhere) {
  // The IPv4 route leads into a link with nobody at its other end, and the IPv6 route refuses at
  // once, so a probe that follows the routing table gets no answer.
  for (const char* command :
       {"ip link add name sink type veth peer name drain", "ip link set sink up",
        "ip route add 192.0.2.0/24 dev sink", "ip -6 route add unreachable 2001:db8:30::/44"}) {
    ASSERT_EQ(mac.run({"sh", "-c", command}).status, 0) << command;
  }
  // Shows first that the routes really stop an unbound probe; without this, the success of the
  // bound ones would prove nothing.
  EXPECT_EQ(outcome_of("no-dns"), "Err(BadNetwork)");
  for (const char* type : {"legacy", "no-dns"})
    EXPECT_EQ(outcome_of(type, bound_to_en0()), "Ok(NoCaptivePortalDetected)") << type;
}

}  // namespace
}  // namespace captive_portal
