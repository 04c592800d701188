// Connecting on a network that wants a login first.

#include "scenarios/product.h"

namespace scenarios {
namespace {

using testing::HasSubstr;
using testing::Optional;

using PortalLogin = Product;

// The portal is there before the first attempt, so the client has to find it while connecting.
TEST_F(PortalLogin, GetsThroughTheFirewallWhichClosesBehindIt) {
  bed.set_policy(R"({"captive_portal": 180})");
  enrol();
  bed({"portal", "redirect"});
  mac.cli({"connect"});
  // Waiting for the log first makes sure that the status is read after the detection.
  mac.wait_for_log("Detected captive portal");
  EXPECT_THAT(mac.cli({"status"}), HasSubstr("Connecting"));

  ASSERT_TRUE(mac.fetch("http://192.168.1.1/login", {"--data", ""}));
  mac.wait_for_status("Connected");
  EXPECT_THAT(mac.fetch("https://site.example"), Optional(HasSubstr("tunnel")));
  // Bound to en0, the request would go past the tunnel. That it fails shows that the way to the
  // portal is shut again.
  EXPECT_FALSE(mac.fetch("http://site.example", {"--interface", "en0", "--max-time", "2"}));
}

TEST_F(PortalLogin, IsWaitedForWithoutATunnelToo) {
  bed.set_policy(R"({"captive_portal": 180, "operation_mode": "DnsOverHttps"})");
  enrol();
  bed({"portal", "redirect"});
  mac.cli({"connect"});
  mac.wait_for_log("Detected captive portal");

  ASSERT_TRUE(mac.fetch("http://192.168.1.1/login", {"--data", ""}));
  mac.wait_for_status("Connected");
  // This mode protects only DNS, so pages go direct even when connected.
  EXPECT_THAT(mac.fetch("https://site.example"), Optional(HasSubstr("direct")));
}

}  // namespace
}  // namespace scenarios
