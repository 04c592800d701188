// Connecting on a network that wants a login first.

#include <filesystem>

#include "paths/paths.h"
#include "scenarios/protected.h"

namespace scenarios {
namespace {

using testing::HasSubstr;
using testing::Optional;

using PortalLogin = Protected;
TELL_WITH(PortalLogin, any_protocol());

TEST_P(PortalLogin, GetsThroughTheFirewallWhichClosesBehindIt) {
  bed.set_policy(R"({"captive_portal": 180})");
  enrol_for_carrier();
  bed({"portal", "redirect"});
  mac.cli({"connect"});
  mac.wait_for_log("Detected captive portal");
  // Asked only after the log line, so "Connecting" is the state in which the portal holds the
  // client, not just the first moment of the attempt.
  EXPECT_THAT(mac.cli({"status"}), HasSubstr("Connecting"));

  ASSERT_TRUE(mac.fetch("http://192.168.1.1/login", {"--data", ""}));
  wait_for_status("Connected");
  EXPECT_THAT(mac.fetch("https://site.example"), Optional(HasSubstr("tunnel")));
  // The login had to go out before there was a tunnel, so watching starts only once the connection
  // stands.
  watch();
  EXPECT_FALSE(can_bypass());
}

TEST_P(PortalLogin, IsWaitedForWithoutATunnelToo) {
  bed.set_policy(R"({"captive_portal": 180, "operation_mode": "DnsOverHttps"})");
  enrol_for_carrier();
  bed({"portal", "redirect"});
  mac.cli({"connect"});
  mac.wait_for_log("Detected captive portal");

  ASSERT_TRUE(mac.fetch("http://192.168.1.1/login", {"--data", ""}));
  wait_for_status("Connected");
  // The answer names the way it came: with this operation mode web traffic stays outside a tunnel,
  // so a connected Mac still gets "direct".
  EXPECT_THAT(mac.fetch("https://site.example"), Optional(HasSubstr("direct")));
}

TEST_P(PortalLogin, ComesBeforeALostConfigCanBeFetchedAgain) {
  bed.set_policy(R"({"captive_portal": 180})");
  enrol_for_carrier();
  const std::string id = registration_id();
  connect();
  // The daemon is stopped before its file is removed, and the portal is up before it starts again,
  // so it comes up both without a config and behind the portal.
  mac.stop_daemon();
  ASSERT_TRUE(std::filesystem::remove(paths::system_reg_config_path()));
  bed({"portal", "redirect"});
  start();
  mac.wait_for_log("Beacon: CaptivePortalDetected");
  EXPECT_EQ(registration_id(), "");
  ASSERT_TRUE(mac.fetch("http://192.168.1.1/login", {"--data", ""}));
  // The same id shows that the earlier registration came back, rather than a new one being made.
  EXPECT_EQ(wait_for_registration(), id);
  wait_for_status("Connected");
}

}  // namespace
}  // namespace scenarios
