// Who and what may switch the connection off.

#include "scenarios/protected.h"
#include "settings/global_configuration.h"

namespace scenarios {
namespace {

using ConnectSwitch = Protected;
TELL_WITH(ConnectSwitch, any_protocol());

TEST_P(ConnectSwitch, ATrustedNetworkNeedsNoProtection) {
  const std::string before = mac.network_state();
  start_for_carrier();
  mac.cli({"registration", "new"});
  connect();

  mac.cli({"trusted", "ssid", "add", "home"});
  wait_for_status("Disabled for Network");
  wait_until_retired();
  EXPECT_EQ(mac.network_state(), before);

  bed({"uplink", "cafe"});
  wait_for_protection();
  watch();
  EXPECT_FALSE(can_bypass());
  stop_watching();

  bed({"uplink", "home"});
  wait_for_status("Disabled for Network");
  EXPECT_EQ(way(), "direct");
}

TEST_P(ConnectSwitch, ThatIsLockedOpensOnlyToTheAdministratorsCode) {
  bed.set_policy(R"({"switch_locked": true, "auto_connect": 600})");
  enrol_for_carrier();
  wait_for_protection();
  watch();
  EXPECT_NE(mac.run_cli_as_nobody({"disconnect"}).status, 0);
  EXPECT_EQ(way(), "tunnel");

  const std::string code = bed({"override-code", bed.devices().at(0).id});
  EXPECT_EQ(mac.run_cli_as_nobody({"override", "unlock", code}).status, 0);
  stop_watching();
  EXPECT_EQ(mac.run_cli_as_nobody({"disconnect"}).status, 0);
  wait_for_status("Disabled by Override");
  EXPECT_EQ(way(), "direct");
  connect();
}

TEST_P(ConnectSwitch, ThatAPolicyUnlocksStaysOnUntilItsUserSwitchesItOff) {
  bed.set_policy(R"({"switch_locked": true})");
  enrol_for_carrier();
  wait_for_protection();
  bed.wait_for_request("notifications");
  watch();
  from_now_on(Terms::between_tunnels);  // each change of the policy makes the connection anew
  bed.set_policy(R"({"switch_locked": false})");
  bed::wait_until("the lock to be lifted",
                  [] { return !ask(request::GetAppSettings{})->switch_locked; });
  wait_for_protection();
  EXPECT_FALSE(can_bypass());
  stop_watching();

  switch_off();
  EXPECT_EQ(way(), "direct");
}

TEST_P(ConnectSwitch, APauseEndsByItself) {
  bed.set_policy(R"({"auto_connect": 10})");
  enrol_for_carrier();
  wait_for_protection();

  mac.cli({"disconnect"});
  wait_for_status("Paused");
  EXPECT_EQ(way(), "direct");

  wait_for_protection();
  watch();
  EXPECT_FALSE(can_bypass());
}

}  // namespace
}  // namespace scenarios
