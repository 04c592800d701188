// One day of a managed Mac, with everything at work at once: the app is open, a careless program
// sends all the time, and the router is watched.

#include "platform/paths.h"
#include "scenarios/administrator.h"
#include "scenarios/person.h"
#include "scenarios/protected.h"
#include "scenarios/updates.h"

namespace scenarios {
namespace {

using namespace testing;

const std::string next = "2026.9.3928.0";

class WorkingDay : public Protected {
 protected:
  // Call this after a time in which everything may leave the Mac.
  void forget_leaks() { take_leaks(); }

  std::string uploaded_file(const std::string& command) const {
    return platform::resolve("/testbed/uploads/" + command + ".zip");
  }

  Administrator administrator{bed};
};
TELL_WITH(WorkingDay, any_protocol());

TEST_P(WorkingDay, FromTheFirstStartToTheNextVersion) {
  // A new Mac enrols and connects by itself. Its user has only opened the app.
  bed.set_policy(R"({"auto_connect": 600, "captive_portal": 180,
                     "collect_device_active_state": true})");
  mac.leave_daemon_to_launchd();
  log_in_as_nobody();
  enrol_for_carrier();
  Person user(mac);
  user.see("Connected");
  wait_for_protection();
  watch();
  const std::string registration = registration_id();

  // The administrator changes the policy and has a site tested, for which the Mac connects anew. A
  // look at the network and an archive for support run side by side.
  from_now_on(Terms::searching);
  bed.wait_for_request("notifications");
  bed.set_policy(R"({"support_url": "https://help.acme.example"})");
  const std::string test = administrator.add_test(
      R"({"kind": "http", "method": "GET", "host": "https://site.example/"})", "The wiki");
  administrator.set_tests();
  user.see("Support");
  user.press("Diagnostics");
  user.see("The wiki");
  wait_for_protection();
  const std::string capture = administrator.order("pcap", R"({"time-limit-min": 1})");
  const std::string archive = administrator.order("vayl-diag");
  EXPECT_THAT(administrator.wait_for_report(capture), HasSubstr("SUCCESS"));
  EXPECT_THAT(administrator.wait_for_report(archive), HasSubstr("SUCCESS"));
  EXPECT_THAT(mac.run({"unzip", "-l", uploaded_file(capture)}).output, HasSubstr("en0"));
  EXPECT_THAT(mac.run({"unzip", "-l", uploaded_file(archive)}).output, HasSubstr("daemon.log"));

  // The user goes to a cafe, logs in to its network, and comes back.
  bed({"portal", "redirect"});
  bed({"uplink", "cafe"});
  user.press("Home");
  user.see("Awaiting WiFi authorization");
  user.leave_page("http://router.home.arpa");
  user.see("Connected");
  wait_for_protection();
  forget_leaks();
  const auto before = bed.tunnels();
  bed({"uplink", "home"});
  wait_for_tunnel_other_than(before);
  wait_for_protection();

  from_now_on(Terms::searching);
  administrator.declare_emergency(true);
  user.see("Admin directed disconnect");
  EXPECT_EQ(way(), "direct");
  administrator.declare_emergency(false);
  user.see("Connected");
  wait_for_protection();
  forget_leaks();

  order_version(bed, next);
  wait_patiently("the next version", [] { return installed_version() == next; });
  mac.wait_for_log("Starting the service version=" + next);
  wait_for_protection();
  user.see("Connected");
  mac.wait_for_log("Update completed successfully");
  EXPECT_EQ(registration_id(), registration);
  EXPECT_THAT(mac.cli({"--version"}), HasSubstr(next));

  // The service knows how the day has been, up to the end of work.
  EXPECT_TRUE(administrator.result_from_tunnel(test).tunnel);
  stop_watching();
  // Nobody has used the app for a while, so it starts anew as the next version. What is pressed in
  // that moment is lost.
  bed::wait_until("the pause", [&] {
    user.try_to_press("Pause");
    std::this_thread::sleep_for(std::chrono::seconds(1));
    return mac.cli({"status"}).contains("Disconnected");
  });
  ask(request::UploadStats{});
  for (const char* kind : {"device_state", "report_aggregate_stats", "structured_logs"}) {
    bed.wait_for_request(kind);
    EXPECT_THAT(bed.requests(kind), Not(Contains(Field(&bed::Request::status, 400)))) << kind;
  }
}

}  // namespace
}  // namespace scenarios
