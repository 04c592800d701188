// The power fails while a package is being installed.

#include <csignal>
#include <filesystem>
#include <fstream>
#include <thread>

#include "paths/paths.h"
#include "platform/paths.h"
#include "scenarios/protected.h"
#include "scenarios/updates.h"

namespace scenarios {
namespace {

class PowerCut : public ProtectedMac {
 protected:
  // The default argument lets TEST_F build the fixture without arguments, while a derived fixture
  // can name another provider. The protocol is the same for all.
  explicit PowerCut(const std::string& provider = "daemon") : ProtectedMac({"h3", provider}) {}
};

TEST_F(PowerCut, AtNoStepOfAnUpdateLeavesTheMacUpdating) {
  using enum vayl_db::updater::UpdateStatus;
  // Each round below kills the daemon and never starts it, so launchd has to bring it back.
  mac.leave_daemon_to_launchd();
  enrol_for_carrier();
  connect();
  const std::string before = installed_version();
  for (auto step : {Downloading, Downloaded, Installing, Verifying}) {
    SCOPED_TRACE(to_debug(step));
    const UpdateRequest request("2026.9.3928.0", "key");
    // The request must lie there at this step before the kill, so that the daemon which launchd
    // starts next finds it as an interrupted one would have left it.
    request.was_lost_while(step);
    mac.run({platform::resolve("/bin/launchctl"), "kill", "SIGKILL",
             "system/com.quorvane.mirrowan.macos.vayl.daemon"});
    // The checks below only mean something once the new daemon has dealt with the request. After
    // that no update may be in progress, no lock may remain and the version must be the old one,
    // whichever step was lost.
    wait_patiently("the daemon to be done with it", [&] { return !request.exists(); });
    wait_for_protection();
    EXPECT_FALSE(ask(request::GetPackageUpdateInProgress{}));
    EXPECT_FALSE(std::filesystem::exists(vayl_db::updater::installation_lock_path()));
    EXPECT_EQ(installed_version(), before);
  }
}

class BrokenRelease : public PowerCut {
 protected:
  // The files may be back before a daemon serves them, so the version is awaited first and
  // protection second. Asking the command line tool last shows that it, too, belongs to the
  // restored version.
  void wait_for_return_of(const std::string& version) {
    wait_patiently("the version before", [&] { return installed_version() == version; });
    wait_for_protection();
    EXPECT_THAT(mac.cli({"--version"}), testing::HasSubstr(version));
  }

  // So late that the system has started the daemon again, which it does every ten seconds.
  static void unload_jobs_late() {
    const std::string tool = platform::resolve("/bin/launchctl"),
                      real = platform::resolve("/bin/real/launchctl");
    std::filesystem::create_directory(platform::resolve("/bin/real"));
    // The real tool must be moved away before the next statement, which would otherwise overwrite
    // it. In the script, "bootout" makes the test fail and so runs the sleep of 11 seconds, one
    // more than the ten between starts; any other command goes straight on. Either way exec hands
    // all arguments to the real tool.
    std::filesystem::rename(tool, real);
    std::ofstream(tool) << "#!/bin/sh\n[ $1 != bootout ] || sleep 11\nexec '" << real
                        << "' \"$@\"\n";
    std::filesystem::permissions(tool, std::filesystem::perms(0755));
  }
};

// Without a daemon the Mac has no network by which a mended release could come.
TEST_F(BrokenRelease, GivesWayToTheVersionBefore) {
  mac.leave_daemon_to_launchd();
  log_in_as_nobody();
  enrol_connect_and_watch();
  const std::string before = installed_version();
  const std::string broken = pack_broken("2026.9.3928.0");
  const std::string mended = pack("2026.9.3929.0");
  unload_jobs_late();
  from_now_on(Terms::between_tunnels);
  bed::Process refused = start_installer(mac, broken);
  // The app is opened only when this log exists, so it is running from the broken release when
  // that is taken back.
  bed::wait_until("all of the release", [&] {
    return std::filesystem::exists(paths::app_data_path() + "/postinstall.log");
  });
  const std::string app = mac.program("../MacOS/Quorvane Vayl");
  const bed::Process opened = mac.start({"--nobody", "env", "QT_QPA_PLATFORM=offscreen", app});
  wait_patiently("the installer", [&] { return !refused.running(); });
  EXPECT_NE(refused.wait().status, 0);
  wait_for_return_of(before);
  stop_watching();
  wait_patiently("the app to start anew", [&] {
    std::error_code ended;
    const std::string id = mac.run({"pgrep", "--newest", "--full", app}).output;
    // A process whose program file has been replaced still points to the old file through /proc,
    // so this holds only for an app started from the file now at that path. If no process is found
    // or it has just ended, the error code makes the answer false instead of an exception, and the
    // wait goes on.
    return std::filesystem::equivalent("/proc/" + id.substr(0, id.find('\n')) + "/exe", app, ended);
  });

  // The power fails before anybody has seen that the daemon does not start.
  bed::Process interrupted = start_installer(mac, broken);
  // The power is cut as soon as the new version is seen, without waiting for the installer, so
  // going back is left to what happens after the next start.
  bed::wait_until("the release", [&] { return installed_version() == "2026.9.3928.0"; });
  mac.cut_power();
  mac.start_daemon();
  wait_for_return_of(before);

  const bed::Outcome installed = start_installer(mac, mended).wait();
  EXPECT_EQ(installed.status, 0) << installed.errors;
  wait_for_protection();
  EXPECT_EQ(installed_version(), "2026.9.3929.0");
  // Two returns and one success later, nothing that was kept for going back may remain.
  EXPECT_FALSE(std::filesystem::exists(paths::app_data_path() + "/installation"));
}

TEST_F(BrokenRelease, IsInstalledOnlyOnce) {
  const std::string broken = "2026.9.3928.0";
  mac.leave_daemon_to_launchd();
  enrol_for_carrier();
  connect();
  const std::string before = installed_version();
  bed({"package", broken, pack_broken(broken)});
  // The daemon looks for leftover requests when it starts. A request made before this line is
  // logged could be taken for one of those instead of a new one.
  mac.wait_for_log("No in-progress update request found on startup");
  const UpdateRequest request(broken, bed({"package", "key"}));
  start_updater(mac);
  request.wait_for_status("downloaded");
  request.install();
  request.wait_for_status("error post_install_version_mismatch");
  wait_for_return_of(before);
  std::filesystem::directory_iterator logs(paths::updater_installer_logs_dir());
  // The logs are counted after the old version is back and protecting, so a further attempt made
  // on the way there would show up as a second file.
  EXPECT_EQ(std::distance(begin(logs), end(logs)), 1);
}

class NoVersionThatStarts : public PowerCut {
 protected:
  // The extension outlives its daemon, and keeps naming resolvers that only a daemon serves.
  NoVersionThatStarts() : PowerCut("network_extension") {}

  void replace_program(const std::string& name, const std::string& script) {
    const std::filesystem::path program = mac.program(name);
    // The program may be running, and Linux refuses to open a running program's file for writing.
    // Removing it first leaves the running process its old file and puts the script in a new one.
    std::filesystem::remove(program);
    std::ofstream(program) << "#!/bin/sh\n" << script << "\n";
    std::filesystem::permissions(program, std::filesystem::perms(0755));
  }
};

// The version before has been damaged while it ran.
TEST_F(NoVersionThatStarts, LeavesTheMacTheNetworkOfItsOwn) {
  mac.leave_daemon_to_launchd();
  enrol_for_carrier();
  connect();
  const std::string mended = pack("2026.9.3929.0"), broken = pack_broken("2026.9.3928.0");
  // From here on neither release has a daemon that starts, so going back to the version before
  // cannot restore protection.
  replace_program("QuorvaneVayl", "exit 1");
  replace_program("vayl-updater", "exec sleep 1000");  // as one that takes no orders from scripts

  bed::Process refused = start_installer(mac, broken);
  wait_patiently("the installer", [&] { return !refused.running(); });
  EXPECT_NE(refused.wait().status, 0);
  EXPECT_EQ(way(), "direct");

  // At its next start the system finds the same, and the damaged updater still takes no orders.
  mac.cut_power();
  mac.start_daemon();
  const std::string script = paths::app_data_path() + "/installation/settle";
  const auto is_settling = [&] { return mac.run({"pgrep", "--full", script}).status == 0; };
  // The script has to be seen running first; otherwise the wait for its end could succeed before
  // it had begun.
  bed::wait_until("the script", is_settling);
  wait_patiently("its end", [&] { return !is_settling(); });
  EXPECT_EQ(way(), "direct");

  // The damaged version must not stand in the way of a good one: the mended package has to install
  // over it and bring protection back.
  const bed::Outcome installed = start_installer(mac, mended).wait();
  EXPECT_EQ(installed.status, 0) << installed.errors;
  wait_for_protection();
  EXPECT_FALSE(std::filesystem::exists(paths::app_data_path() + "/installation"));
}

// Something else may keep the new daemon from answering for a while, or end it once.
TEST_F(BrokenRelease, IsNoneWhoseDaemonRunsAndAnswersLate) {
  const std::string next = "2026.9.3928.0";
  mac.leave_daemon_to_launchd();
  enrol_for_carrier();
  bed::Process installer = start_installer(mac, pack(next));
  // The log line names the new version, so the process found next is the new daemon and not the
  // one it replaces.
  mac.wait_for_log("Starting the service version=" + next);
  const std::string id = mac.run({"pgrep", "--full", mac.program("QuorvaneVayl")}).output;
  // SIGSTOP keeps the process alive but silent, so it looks slow rather than ended, until SIGCONT
  // lets it go on. std::stoi reads the first id of the output and throws if pgrep found none.
  ASSERT_EQ(::kill(std::stoi(id), SIGSTOP), 0);
  std::this_thread::sleep_for(std::chrono::seconds(75));
  ::kill(std::stoi(id), SIGCONT);
  wait_patiently("the installer", [&] { return !installer.running(); });
  const bed::Outcome installed = installer.wait();
  EXPECT_EQ(installed.status, 0) << installed.errors;
  EXPECT_EQ(installed_version(), next);
}

}  // namespace
}  // namespace scenarios
