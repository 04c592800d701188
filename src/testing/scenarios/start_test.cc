/*
 * Runs the daemon without enrolling or connecting, to show that it takes in a changed managed
 * policy while running, that stopping it restores the network, and that the system replaces it
 * when killed.
 */
#include "bed/scenario.h"

namespace scenarios {
namespace {

using Start = bed::Scenario;

TEST_F(Start, TheDaemonFollowsItsManagedPolicyAndLeavesTheNetworkAsItWas) {
  const std::string before = mac.network_state();
  mac.write_managed_policy("<key>support_url</key><string>https://old.example</string>");
  mac.start_daemon();
  mac.wait_for_log("Service started");

  mac.write_managed_policy("<key>support_url</key><string>https://new.example</string>");
  mac.wait_for_log(R"(support_url: "https://old.example"->"https://new.example")");

  mac.stop_daemon();
  EXPECT_EQ(mac.network_state(), before);
}

TEST_F(Start, TheSystemStartsADaemonAgainThatWasKilled) {
  mac.leave_daemon_to_launchd();
  mac.start_daemon();
  mac.cli({"status"});
  ::kill(std::stoi(mac.run({"pgrep", "--full", mac.program("QuorvaneVayl")}).output), SIGKILL);
  // One start in the log gives find and rfind the same position; they differ once a second daemon
  // has written its own.
  bed::wait_until("another daemon", [&] {
    const std::string log = mac.daemon_log(), start = "Starting the service";
    return log.find(start) != log.rfind(start);
  });
  mac.cli({"status"});
}

}  // namespace
}  // namespace scenarios
