// The power fails while a package is being installed.

#include <filesystem>

#include "paths/paths.h"
#include "platform/paths.h"
#include "scenarios/protected.h"
#include "scenarios/updates.h"

namespace scenarios {
namespace {

class PowerCut : public ProtectedMac {
 protected:
  PowerCut() : ProtectedMac({"h3", "daemon"}) {}
};

TEST_F(PowerCut, AtNoStepOfAnUpdateLeavesTheMacUpdating) {
  using enum vayl_db::updater::UpdateStatus;
  mac.leave_daemon_to_launchd();
  enrol_for_carrier();
  connect();
  const std::string before = installed_version();
  for (auto step : {Downloading, Downloaded, Installing, Verifying}) {
    SCOPED_TRACE(to_debug(step));
    const UpdateRequest request("2026.9.3928.0", "key");
    request.was_lost_while(step);
    mac.run({platform::resolve("/bin/launchctl"), "kill", "SIGKILL",
             "system/com.quorvane.mirrowan.macos.vayl.daemon"});
    wait_patiently("the daemon to be done with it", [&] { return !request.exists(); });
    wait_for_protection();
    EXPECT_FALSE(ask(request::GetPackageUpdateInProgress{}));
    EXPECT_FALSE(std::filesystem::exists(vayl_db::updater::installation_lock_path()));
    EXPECT_EQ(installed_version(), before);
  }
}

}  // namespace
}  // namespace scenarios
