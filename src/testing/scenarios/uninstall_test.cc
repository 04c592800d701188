// An administrator removes the client.

#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "platform/paths.h"
#include "scenarios/protected.h"
#include "scenarios/updates.h"

namespace scenarios {
namespace {

namespace files = std::filesystem;
using testing::IsEmpty;

class Uninstall : public ProtectedMac, public testing::WithParamInterface<bool> {
 protected:
  Uninstall() : ProtectedMac({"h3", "network_extension"}) {}

  // Whatever bears the product's name, or holds one of its secrets. On a Mac, the log is the
  // system's, a Mach service no file, and every home stands in /Users.
  std::string leftovers() const {
    return mac
        .run({"sh", "-c",
              R"(find "$0" -iregex '.*\(quorvane\|vayl\|/passwords/\).*' |
                 grep -vE '/(log|xpc|nonexistent)/')",
              platform::root()})
        .output;
  }
};
INSTANTIATE_TEST_SUITE_P(, Uninstall, testing::Bool(), [](const auto& told) {
  return told.param ? "WithSomebodyAtTheConsole" : "WithNobodyThere";
});

TEST_P(Uninstall, LeavesNothingOfTheProductAndAllThatIsOthers) {
  const std::string before = mac.network_state();
  mac.leave_daemon_to_launchd();
  if (GetParam()) log_in_as_nobody();
  enrol_for_carrier();
  connect();

  // What a user may have made of the folders that root cleans.
  const files::path home = platform::resolve("/Users/somebody"), precious = home / "precious";
  files::create_directories(home / "Library/Logs");
  files::create_directories(home / "Library/Preferences");
  files::create_directories(precious);
  std::ofstream(precious / "file") << "mine";
  files::create_symlink(precious, home / "Library/Logs/Quorvane");
  std::ofstream(home / "Library/Preferences/com.quorvane.mirrowan.macos.plist") << "{}";
  files::create_directories(home / "Library/Application Support");
  std::ofstream(home / "Library/Application Support/com.quorvane.vayl.vpn-operation.lock") << "";
  ASSERT_EQ(::chown(home.c_str(), 65534, 65534), 0);

  auto uninstalled = mac.run({mac.program("vayl-updater"), "--uninstall-teardown"});
  EXPECT_EQ(uninstalled.status, 0) << uninstalled.errors;
  EXPECT_EQ(uninstalled.output, "Deleting registration.\nFinished uninstallation.\n");
  EXPECT_THAT(leftovers(), IsEmpty());
  // The service token may have enrolled the Mac once more before the daemon ended.
  EXPECT_EQ(bed.requests("delete_registration").size(), 1);
  EXPECT_EQ(mac.network_state(), before);
  EXPECT_TRUE(files::exists(precious / "file"));
  EXPECT_NE(mac.run({"pgrep", "--full", platform::resolve("/Applications")}).status, 0);
  for (const char* job : {"com.quorvane.mirrowan.macos.vayl.daemon", "com.quorvane.vayl.updater"}) {
    auto unloaded =
        mac.run({platform::resolve("/bin/launchctl"), "bootout", std::string("system/") + job});
    EXPECT_EQ(unloaded.status, 3) << job;
  }
}

}  // namespace
}  // namespace scenarios
