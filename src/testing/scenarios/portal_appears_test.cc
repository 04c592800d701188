// A captive portal steps in the way of a connection that works, as when a hotel's day has run out.

#include "scenarios/protected.h"

namespace scenarios {
namespace {

using testing::HasSubstr;
using testing::Not;
using testing::Optional;

// With MASQUE. WireGuard takes well over a minute to give up an edge that has fallen silent.
class PortalAppears : public Protected {
 protected:
  void expect_to_come_back_after_the_login(const std::string& kind_of_portal) {
    bed.set_policy(R"({"captive_portal": 600})");
    enrol_connect_and_watch();
    auto told = mac.start({mac.program("vayl-cli"), "--listen", "status"});
    bed::wait_until("the listener", [&] { return told.output().contains("Connected"); });

    EXPECT_THAT(take_leaks(), testing::IsEmpty());
    bed({"portal", kind_of_portal});
    bed::wait_until("news of the portal",
                    [&] { return told.output().contains("Captive portal detected"); });
    const std::size_t news = told.output().size();
    EXPECT_THAT(mac.cli({"status"}), HasSubstr("Status update: Connecting"));
    // The filter is out of the way now, so that the user can log in.
    EXPECT_THAT(mac.fetch("http://site.example", {"--location"}),
                Optional(HasSubstr("Accept the terms")));
    EXPECT_THAT(told.output().substr(news), Not(HasSubstr("Status update: Connected")));

    ASSERT_TRUE(mac.fetch("http://router.home.arpa/login", {"--data", ""}));
    wait_for_status("Connected");
    take_leaks();  // of the time without the filter
    EXPECT_EQ(way_to("site.example"), "tunnel");
    EXPECT_FALSE(can_bypass());
  }
};
TELL_WITH(PortalAppears, any_protocol());

TEST_P(PortalAppears, ThatRedirects) { expect_to_come_back_after_the_login("redirect"); }

TEST_P(PortalAppears, ThatAnswersForAllNames) { expect_to_come_back_after_the_login("dns"); }

// No name resolves there, so nobody would find the way to the login by themselves.
TEST_P(PortalAppears, IsNoticedWithoutATunnelToo) {
  bed.set_policy(R"({"captive_portal": 600, "operation_mode": "DnsOverHttps"})");
  enrol_for_carrier();
  mac.cli({"connect"});
  wait_for_status("Connected");
  auto told = mac.start({mac.program("vayl-cli"), "--listen", "status"});
  bed({"portal", "redirect"});
  bed::wait_until("news of the portal", [&] {
    mac.fetch("http://site.example");
    return told.output().contains("Captive portal detected");
  });

  ASSERT_TRUE(mac.fetch("http://192.168.1.1/login", {"--data", ""}));
  wait_for_status("Connected");
}

TEST_P(PortalAppears, WhereLoginsAreForbiddenTheFilterStaysUntilSomebodyElseHasOpenedTheWay) {
  bed.set_policy(R"({"captive_portal": 0})");
  enrol_connect_and_watch();

  from_now_on(Terms::searching);
  bed({"portal", "redirect"});
  wait_for_status("Unable to connect");
  mac.wait_for_log("connectivity_check=CaptivePortalDetected");
  EXPECT_THAT(mac.cli({"status"}), Not(HasSubstr("Status update: Connected")));

  bed({"portal", "open"});
  wait_for_status("Connected");
  EXPECT_EQ(way_to("site.example"), "tunnel");
}

}  // namespace
}  // namespace scenarios
