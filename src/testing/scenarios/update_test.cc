// An organisation moves its clients to another version.

#include <thread>

#include "platform/paths.h"
#include "scenarios/protected.h"
#include "scenarios/updates.h"

namespace scenarios {
namespace {

using testing::HasSubstr;

// Takes one update from a policy change to a working client. The client enrols and connects, then
// order_version offers a repacked copy of the installed app and names its version in the
// organisation's policy. From there the test waits for the download, the new version and
// protection, and the registration id read at the start must still be the same.
const std::string next = "2026.9.3928.0";

class Update : public Protected {};
TELL_WITH(Update, any_protocol());

TEST_P(Update, HappensByItselfOnceThePolicyNamesTheNextVersion) {
  mac.leave_daemon_to_launchd();
  enrol_connect_and_watch();
  from_now_on(Terms::between_tunnels);
  const std::string registration = registration_id();
  order_version(bed, next);

  // The daemon leaves a Mac alone that has just started.
  std::this_thread::sleep_for(std::chrono::minutes(5));
  bed.wait_for_request("download");
  wait_patiently("the next version", [] { return installed_version() == next; });
  mac.wait_for_log("Starting the service version=" + next);
  wait_for_protection();
  EXPECT_EQ(registration_id(), registration);
  EXPECT_THAT(mac.cli({"--version"}), HasSubstr(next));
  mac.wait_for_log("Update completed successfully");
  bed::wait_until("the update to be counted", [&] {
    return ask(request::GetStats{vayl_ipc::OutputFormat::Text}).contains("deploy_status");
  });
  // Matches whole command lines; pgrep ends with a status other than 0 once no updater is left.
  bed::wait_until("the updater to rest", [&] {
    return mac.run({"pgrep", "--full", mac.program("vayl-updater")}).status != 0;
  });
  EXPECT_FALSE(ask(request::GetPackageUpdateInProgress{}));
}

}  // namespace
}  // namespace scenarios
