// A captive portal steps in the way of a connection that works, as when a hotel's day has run out.

#include "scenarios/command_line.h"

namespace scenarios {
namespace {

using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::Optional;

// With MASQUE. WireGuard takes well over a minute to give up an edge that has fallen silent.
class PortalAppears : public CommandLine, public testing::WithParamInterface<std::string> {};
INSTANTIATE_TEST_SUITE_P(, PortalAppears, testing::Values("redirect", "dns"),
                         [](const auto& kind) { return kind.param; });

TEST_P(PortalAppears, AndTheClientComesBackAfterTheLogin) {
  bed.set_policy(R"({"captive_portal": 600})");
  start_and_enrol();
  connect();
  auto chatter = start_chatter();
  auto told = mac.start({mac.program("vayl-cli"), "--listen", "status"});
  bed::wait_until("the listener", [&] { return told.output().contains("Connected"); });

  bed({"portal", GetParam()});
  bed::wait_until("news of the portal",
                  [&] { return told.output().contains("Captive portal detected"); });
  const std::size_t news = told.output().size();
  EXPECT_THAT(mac.cli({"status"}), HasSubstr("Status update: Connecting"));
  // The filter is out of the way now, so that the user can log in.
  EXPECT_THAT(mac.fetch("http://site.example", {"--location"}),
              Optional(HasSubstr("Accept the terms")));
  EXPECT_THAT(told.output().substr(news), Not(HasSubstr("Status update: Connected")));

  ASSERT_TRUE(mac.fetch("http://router.home.arpa/login", {"--data", ""}));
  wait_until_connected();
  auto router = bed.watch_router();
  EXPECT_EQ(way_to("site.example"), "tunnel");
  EXPECT_FALSE(can_bypass_to("203.0.113.10"));
  EXPECT_THAT(router.leaks(), IsEmpty());
  EXPECT_TRUE(chatter.running());
}

using PortalForbidden = CommandLine;

TEST_F(PortalForbidden, TheFilterStaysUntilSomebodyElseHasOpenedTheWay) {
  bed.set_policy(R"({"captive_portal": 0})");
  start_and_enrol();
  connect();
  auto router = bed.watch_router();
  auto chatter = start_chatter();

  bed({"portal", "redirect"});
  mac.wait_for_status("Status update: Unable");
  mac.wait_for_log("connectivity_check=CaptivePortalDetected");
  EXPECT_THAT(mac.cli({"status"}), Not(HasSubstr("Status update: Connected")));

  bed({"portal", "open"});
  wait_until_connected();
  EXPECT_EQ(way_to("site.example"), "tunnel");
  EXPECT_THAT(leaks_of_an_outage(router), IsEmpty());
  EXPECT_TRUE(chatter.running());
}

}  // namespace
}  // namespace scenarios
