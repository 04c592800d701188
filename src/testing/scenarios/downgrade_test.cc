// Back to a version that knows nothing of the packet-tunnel extension.

#include <filesystem>
#include <fstream>

#include "fs/file.h"
#include "network_extension/vpn_preferences.h"
#include "paths/paths.h"
#include "platform/paths.h"
#include "scenarios/protected.h"
#include "scenarios/updates.h"

namespace scenarios {
namespace {

using testing::HasSubstr;
using testing::IsEmpty;

const std::string old_version = "2026.8.1234.0";

class Downgrade : public ProtectedMac {
 protected:
  Downgrade() : ProtectedMac({"h3", "network_extension"}) {}

  // A client that somebody uses. The test orders the update in the daemon's place.
  UpdateRequest connect_and_request() {
    // Ends with the update downloaded but not installed, so that a test can still note or change
    // the state of the Mac before it calls install.
    mac.leave_daemon_to_launchd();
    log_in_as_nobody();
    enrol_for_carrier();
    connect();
    bed({"package", old_version, pack(old_version)});
    // The daemon looks for an unfinished request when it starts. The new one is made only after
    // that look, so that it is not taken for one left over.
    mac.wait_for_log("No in-progress update request found on startup");
    UpdateRequest request(old_version, bed({"package", "key"}));
    start_updater(mac);
    request.wait_for_status("downloaded");
    return request;
  }
};

TEST_F(Downgrade, TakesTheVpnConfigurationAwayFirst) {
  UpdateRequest request = connect_and_request();
  // Noted before the install, to show at the end that the same registration has outlived the
  // change of version.
  const std::string registration = registration_id();
  request.install();
  request.wait_for_status("completed");
  EXPECT_EQ(installed_version(), old_version);
  // A missing log reads as an empty one here, so either fails the test.
  for (const char* log : {"preinstall.log", "postinstall.log"})
    EXPECT_NE(fs::read_to_string_nofollow(paths::app_data_path() + "/" + log).value_or(""), "");
  EXPECT_THAT(network_extension::load_all_configurations().value(), IsEmpty());
  mac.wait_for_log("Starting the service version=" + old_version);
  EXPECT_THAT(mac.cli({"--version"}), HasSubstr(old_version));
  mac.cli({"status"});
  EXPECT_EQ(wait_for_registration(), registration);
}

TEST_F(Downgrade, LeavesAllAsItWasWhenTheAppIsNotTheInstalledOne) {
  UpdateRequest request = connect_and_request();
  const std::string before = installed_version();
  const std::string app = mac.program("../MacOS/Quorvane Vayl"),
                    opened = platform::resolve("/tmp/opened");
  std::filesystem::create_directories(platform::resolve("/usr/bin"));
  // A script in the place of open writes down its arguments, by which the test learns later which
  // app was to be opened.
  std::ofstream(platform::resolve("/usr/bin/open")) << "#!/bin/sh\necho \"$@\" >" << opened;
  std::filesystem::permissions(platform::resolve("/usr/bin/open"), std::filesystem::perms(0755));
  auto running = mac.start({"--nobody", "env", "QT_QPA_PLATFORM=offscreen", app});
  // The app has to be running before its file is exchanged, since the test is about a running app
  // that differs from the installed one.
  bed::wait_until("the app", [&] { return mac.run({"pgrep", "--full", app}).status == 0; });
  // The change is made to a copy, which then takes the name in one step. Linux refuses to write to
  // a program that is being executed, whereas a rename leaves the running process its old file.
  std::filesystem::copy(app, app + ".changed");
  std::ofstream(app + ".changed", std::ios::app) << "changed";
  std::filesystem::rename(app + ".changed", app);

  request.install();
  // The install gives up before it replaces anything: version and tunnel stay as they were. The
  // running app has been ended by then, and is opened again.
  request.wait_for_status("error pre_install_teardown_failed");
  EXPECT_EQ(installed_version(), before);
  EXPECT_EQ(way(), "tunnel");
  EXPECT_FALSE(running.running());
  EXPECT_THAT(fs::read_to_string_nofollow(opened).value_or(""), HasSubstr("Quorvane Vayl.app"));
}

}  // namespace
}  // namespace scenarios
