// An administrator removes the client.

#include <sys/mount.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>
#include <fstream>
#include <thread>

#include "paths/paths.h"
#include "platform/paths.h"
#include "scenarios/disk.h"
#include "scenarios/protected.h"
#include "scenarios/updates.h"

namespace scenarios {
namespace {

namespace files = std::filesystem;
using testing::IsEmpty;

// The name becomes part of the test's name, so it may hold only letters, digits and underscores.
struct Circumstances {
  const char* name;
  const char* provider;
  bool somebody_is_there = false;
  bool daemon_hangs = false;
  bool user_ends_app = false;
};

// Whatever bears the product's name, or holds one of its secrets. On a Mac, the log is the
// system's, a Mach service no file, and every home stands in /Users.
std::string leftovers(const bed::Mac& mac) {
  // The root is passed as $0 and so needs no quoting within the script. The expression has to
  // match a whole path, hence the .* at both ends. The exit status is of no use here: grep reports
  // 1 when no line is left, which is the result hoped for.
  return mac
      .run({"sh", "-c",
            R"(find "$0" -iregex '.*\(quorvane\|vayl\|/passwords/\).*' |
               grep -vE '/(log|xpc|nonexistent)/')",
            platform::root()})
      .output;
}

class Uninstall : public ProtectedMac, public testing::WithParamInterface<Circumstances> {
 protected:
  Uninstall() : ProtectedMac({"h3", GetParam().provider}) {}

  // Its terminal is closed as soon as there is something to wait for.
  bed::Outcome uninstall_impatiently() {
    // The removal is to survive the hang-up: its caller expects status 0 and the closing line of
    // the output all the same.
    bed::Process uninstalling = mac.start({mac.program("vayl-updater"), "--uninstall-teardown"});
    bed::wait_until("a word of what it waits for",
                    [&] { return uninstalling.output().contains("Waiting for"); });
    ::kill(uninstalling.id(), SIGHUP);
    return uninstalling.wait();
  }
};
// The values follow the order of the fields: "false, true" for the hanging daemon leaves
// somebody_is_there off and sets daemon_hangs.
INSTANTIATE_TEST_SUITE_P(
    , Uninstall,
    testing::Values(Circumstances{"WithSomebodyAtTheConsole", "network_extension", true},
                    Circumstances{"WithNobodyThere", "network_extension"},
                    Circumstances{"WhileTheDaemonHangs", "daemon", false, true},
                    Circumstances{"WhileTheUserEndsTheApp", "network_extension", true, false,
                                  true}),
    [](const auto& told) { return told.param.name; });

TEST_P(Uninstall, LeavesNothingOfTheProductAndAllThatIsOthers) {
  const std::string before = mac.network_state();
  // The system now starts the daemon again whenever it ends, so the removal has to unload the job
  // too, not just end the process.
  mac.leave_daemon_to_launchd();
  if (GetParam().somebody_is_there) log_in_as_nobody();
  enrol_for_carrier();
  connect();

  // Links and files that a user may have put into the folders that root cleans.
  const files::path home = platform::resolve("/Users/somebody"), precious = home / "precious";
  files::create_directories(home / "Library/Logs");
  files::create_directories(home / "Library/Preferences");
  files::create_directories(precious);
  std::ofstream(precious / "file") << "mine";
  // The link bears the product's name and has to go, or leftovers() would find it. The folder it
  // points to has to stay with its file.
  files::create_symlink(precious, home / "Library/Logs/Quorvane");
  std::ofstream(home / "Library/Preferences/com.quorvane.mirrowan.macos.plist") << "{}";
  files::create_directories(home / ".config/Quorvane");
  std::ofstream(home / ".config/Quorvane/Vayl.ini") << "";
  files::create_directories(home / "Library/Application Support");
  std::ofstream(home / "Library/Application Support/com.quorvane.vayl.vpn-operation.lock") << "";
  // chown does not descend, so only the home folder itself changes its owner.
  ASSERT_EQ(::chown(home.c_str(), 65534, 65534), 0);

  if (GetParam().daemon_hangs) {
    const std::string id = mac.run({"pgrep", "--full", mac.program("QuorvaneVayl")}).output;
    // A stopped process still exists, and so looks alive to the system, but answers nobody.
    ASSERT_EQ(::kill(std::stoi(id), SIGSTOP), 0);
  }
  // Optional, so that the loop can be ended before the checks, where its command line might pass
  // for a process of the app.
  std::optional<bed::Process> user;
  if (GetParam().user_ends_app) {
    // Every 10 ms this kills whatever runs the app with an option that begins with --uninst. The
    // shell is not hit itself, because its own command line holds the pattern with $0 unexpanded.
    user.emplace(mac.start({"--nobody", "sh", "-c",
                            R"(while :; do pkill -KILL --full "$0 --uninst"; sleep 0.01; done)",
                            mac.program("../MacOS/Quorvane Vayl")}));
  }
  auto uninstalled = GetParam().daemon_hangs
                         ? uninstall_impatiently()
                         : mac.run({mac.program("vayl-updater"), "--uninstall-teardown"});
  user.reset();
  EXPECT_EQ(uninstalled.status, 0) << uninstalled.errors;
  EXPECT_THAT(uninstalled.output, testing::StartsWith("Deleting registration.\n"));
  EXPECT_THAT(uninstalled.output, testing::EndsWith("Finished uninstallation.\n"));
  EXPECT_THAT(leftovers(mac), IsEmpty());
  // Nobody can tell the service when the daemon does not.
  EXPECT_EQ(bed.devices().size(), GetParam().daemon_hangs ? 1 : 0);
  // The advice has to appear exactly when the device is still registered: a missing one fails as
  // much as a needless one.
  EXPECT_EQ(uninstalled.errors.contains("remove this device"), GetParam().daemon_hangs);
  EXPECT_EQ(mac.network_state(), before);
  EXPECT_EQ(way(), "direct");
  EXPECT_TRUE(files::exists(precious / "file"));
  // pgrep returns 0 only if it has found something, so no process with that folder in its command
  // line may be left.
  EXPECT_NE(mac.run({"pgrep", "--full", platform::resolve("/Applications")}).status, 0);
  for (const char* job : {"com.quorvane.mirrowan.macos.vayl.daemon", "com.quorvane.vayl.updater"}) {
    auto unloaded =
        mac.run({platform::resolve("/bin/launchctl"), "bootout", std::string("system/") + job});
    // launchctl returns 3 for a job that it does not know, so neither job may still be loaded.
    EXPECT_EQ(unloaded.status, 3) << job;
  }
}

class UninstallAfterCrash : public ProtectedMac {
 protected:
  UninstallAfterCrash() : ProtectedMac({"h3", "daemon"}) {}

  bed::Outcome uninstall() { return mac.run({updater_, "--uninstall-teardown"}); }

  // Each test has to set this before it starts a removal.
  std::string updater_;
};

TEST_F(UninstallAfterCrash, KeepsWhatItNeedsUntilTheMacHasItsResolversBack) {
  updater_ = mac.program("vayl-updater");
  enrol_for_carrier();
  connect();
  mac.stop_daemon(SIGKILL);
  // Neither "tunnel" nor "direct": what the daemon has set up outlives it, and holds the traffic
  // back until somebody clears it away.
  EXPECT_EQ(way(), "");

  const files::path setup = platform::resolve(
                        "/var/db/platform/config_store/Setup.Network.Service.en0.DNS"),
                    aside = setup.string() + ".aside";
  files::rename(setup, aside);
  // A folder in the place of the file makes writing it fail, even for root.
  files::create_directory(setup);
  const auto refused = uninstall();
  // The removal has to stop before it deletes the updater and the daemon's job, as both are needed
  // for another try.
  EXPECT_EQ(refused.status, 2);
  EXPECT_THAT(refused.errors, testing::HasSubstr("restore the system's resolvers"));
  EXPECT_TRUE(files::exists(updater_));
  // After a restart of the Mac, the daemon tries it again.
  const std::string job =
      platform::resolve("/Library/LaunchDaemons/com.quorvane.mirrowan.macos.vayl.daemon.plist");
  EXPECT_TRUE(files::exists(job));

  // This deletes only an empty folder, so it also fails if the refused removal has put something
  // inside.
  files::remove(setup);
  files::rename(aside, setup);
  const auto repeated = uninstall();
  EXPECT_EQ(repeated.status, 0) << repeated.errors;
  EXPECT_FALSE(files::exists(updater_));
  EXPECT_FALSE(files::exists(job));
  EXPECT_EQ(way(), "direct");
}

TEST_F(UninstallAfterCrash, SaysThatTheDeviceStaysWhenTheServiceCannotBeTold) {
  mac.leave_daemon_to_launchd();
  updater_ = mac.program("vayl-updater");
  enrol_for_carrier();
  // The service is cut off only now, as the enrolment needs it.
  bed({"uplink", "none"});
  const auto uninstalled = uninstall();
  // Failing to reach the service does not stop the removal; it succeeds and leaves a hint among
  // the errors.
  EXPECT_EQ(uninstalled.status, 0) << uninstalled.errors;
  EXPECT_THAT(uninstalled.errors, testing::HasSubstr("remove this device"));
  EXPECT_EQ(bed.devices().size(), 1);
}

// The installer outlives the updater, and would bring the client back.
TEST_F(UninstallAfterCrash, WaitsForTheInstallationOfAnUpdate) {
  updater_ = mac.program("vayl-updater");
  const files::path installer = platform::resolve("/usr/sbin/installer"),
                    lock = vayl_db::updater::installation_lock_path();
  // copy_file refuses to replace an existing file, so the installer is removed first. The copy of
  // sleep then runs under the installer's path for 5 s, which is how pgrep finds it.
  files::remove(installer);
  files::copy_file("/bin/sleep", installer);
  files::create_directories(lock.parent_path());
  std::ofstream(lock).close();
  auto installing = mac.start({installer, "5"});
  bed::wait_until("the installer",
                  [&] { return mac.run({"pgrep", "--full", installer}).status == 0; });
  const auto uninstalled = uninstall();
  EXPECT_EQ(uninstalled.status, 0) << uninstalled.errors;
  // The removal may return only when the installer is no longer running.
  EXPECT_FALSE(installing.running());
}

TEST_F(UninstallAfterCrash, LeavesNothingBehindThatAnUpdateBringsMeanwhile) {
  const std::string next = "2026.9.3928.0";
  mac.leave_daemon_to_launchd();
  enrol_for_carrier();
  connect();
  bed({"package", next, pack(next)});
  // The daemon has finished looking for an earlier request before the test makes its own.
  mac.wait_for_log("No in-progress update request found on startup");
  const UpdateRequest request(next, bed({"package", "key"}));
  start_updater(mac);
  request.wait_for_status("downloaded");
  // The installation and the removal now run at the same time, and the checks have to hold
  // whichever gets ahead.
  request.install();
  updater_ = mac.program("vayl-updater");
  // The installation may replace the files of a removal that has begun, or have just done so.
  bed::Process uninstalling = mac.start({updater_, "--uninstall-teardown"});
  wait_patiently("the end of the removal", [&] { return !uninstalling.running(); });
  const auto uninstalled = uninstalling.wait();
  EXPECT_EQ(uninstalled.status, 0) << uninstalled.errors;
  EXPECT_EQ(bed.devices().size(), 0);
  // The downloaded package bears the product's name and would count among the leftovers, so the
  // test deletes it itself.
  std::filesystem::remove(platform::resolve("/tmp/Quorvane Vayl " + next + ".pkg"));
  EXPECT_THAT(leftovers(mac), IsEmpty());
  EXPECT_EQ(way(), "direct");
}

// The power has failed during an installation, and the system runs the script that decides which
// version stays. The removal ends the daemon, which is no reason to bring the one before back.
TEST_F(UninstallAfterCrash, EndsTheDecisionAboutTheInstalledVersion) {
  mac.leave_daemon_to_launchd();
  updater_ = mac.program("vayl-updater");
  enrol_for_carrier();
  connect();
  const std::string daemon = mac.program("QuorvaneVayl"), next = "2026.9.3928.0";
  bed::Process installer = start_installer(mac, pack(next));
  // The power is cut once the new files are in place, while it is still open whether that version
  // stays.
  bed::wait_until("the next version", [&] { return installed_version() == next; });
  mac.cut_power();
  mac.start_daemon();
  std::string id;
  bed::wait_until("its daemon", [&] {
    id = mac.run({"pgrep", "--full", daemon}).output;
    return !id.empty();
  });
  // The daemon of the new version exists but does no work, so it cannot show the script that it is
  // well.
  ASSERT_EQ(::kill(std::stoi(id), SIGSTOP), 0);
  std::this_thread::sleep_for(std::chrono::seconds(60));  // after which the script wants a daemon
  const auto uninstalled = uninstall();
  EXPECT_EQ(uninstalled.status, 0) << uninstalled.errors;
  const auto unloaded = mac.run({platform::resolve("/bin/launchctl"), "bootout",
                                 "system/com.quorvane.mirrowan.macos.vayl.daemon"});
  EXPECT_EQ(unloaded.status, 3);
  EXPECT_EQ(way(), "direct");
}

// The Mac's settings and the client's logs are on one disk.
TEST_F(UninstallAfterCrash, GivesAFullMacItsNetworkBack) {
  const Disk disk;
  const files::path store = platform::resolve("/var/db/platform/config_store"),
                    on_disk = paths::app_data_path() + "/store";
  updater_ = mac.program("vayl-updater");
  files::create_directories(store);
  // Copied before the mount, which hides what the store held. From then on, whatever is written to
  // the store uses up space on the small disk.
  files::copy(store, on_disk, files::copy_options::recursive);
  ASSERT_EQ(::mount(on_disk.c_str(), store.c_str(), nullptr, MS_BIND, nullptr), 0);
  enrol_for_carrier();
  connect();
  mac.stop_daemon(SIGKILL);
  EXPECT_EQ(way(), "");
  // Filled only after the daemon's death, so that connecting still had space and the removal has
  // none for restoring the settings.
  disk.fill();
  const auto uninstalled = uninstall();
  EXPECT_EQ(way(), "direct") << uninstalled.errors;
  ::umount2(store.c_str(), MNT_DETACH);
}

}  // namespace
}  // namespace scenarios
