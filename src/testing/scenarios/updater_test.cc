// The updater at work, with requests that the test writes in the daemon's place.

#include <unistd.h>

#include <csignal>
#include <filesystem>
#include <fstream>
#include <thread>

#include "fs/file.h"
#include "paths/paths.h"
#include "platform/paths.h"
#include "platform/users.h"
#include "plist/plist.h"
#include "record/describe.h"
#include "scenarios/disk.h"
#include "scenarios/product.h"
#include "scenarios/updates.h"
#include "vayl_db/migrations.h"

namespace scenarios {

using namespace vayl_db::updater;

namespace {

// Plays the daemon towards the updater: requests are written to the database that both use, and
// the outcome is read back from there. The helpers make packages, either from an installed tree or
// from a line of text, and UpdateRequest creates, advances and cancels a request under its own
// random id. A test typically offers a package on the bed, creates a request, runs the updater and
// waits for a status, in some tests killing the updater on the way. Most end by checking that the
// version before is intact.
std::string package_path(const std::string& version) {
  return platform::resolve("/tmp/Quorvane Vayl " + version + ".pkg");
}

// A packer that fails becomes an exception with its error output, so no caller offers a missing or
// half-written file.
std::string pack_from(const std::string& root, const std::string& version) {
  std::string file = package_path(version);
  bed::Process packing({PACKAGER, "--strip", root, file, version});
  wait_patiently("the package", [&] { return !packing.running(); });
  auto packed = packing.wait();
  if (packed.status != 0) throw std::runtime_error(packed.errors);
  return file;
}

// Opens a new connection for each call, so an UpdateRequest holds none between its methods while
// the updater works on the same database.
vayl_db::Connection database() { return vayl_db::open(paths::vayl_db_path()).value(); }

}  // namespace

std::string pack(const std::string& version) { return pack_from(platform::root(), version); }

// Works on a copy of the two folders, so the installed daemon stays as it is. The copy can go once
// pack_from has returned, since the packer has ended by then.
std::string pack_broken(const std::string& version) {
  const std::string root = platform::resolve("/tmp/broken"),
                    daemon =
                        root + "/Applications/Quorvane Vayl.app/Contents/Resources/QuorvaneVayl";
  for (const char* folder : {"/Applications", "/Library/LaunchDaemons"}) {
    std::filesystem::create_directories(root + folder);
    std::filesystem::copy(platform::resolve(folder), root + folder,
                          std::filesystem::copy_options::recursive);
  }
  // Truncating keeps the mode that was copied with the file, so the script can still be executed:
  // the daemon does start, and ends with status 1.
  std::ofstream(daemon, std::ios::trunc) << "#!/bin/sh\nexit 1\n";
  std::string file = pack_from(root, version);
  std::filesystem::remove_all(root);
  return file;
}

bed::Process start_installer(const bed::Mac& mac, const std::string& package) {
  return mac.start(
      {platform::resolve("/usr/sbin/installer"), "-verboseR", "-pkg", package, "-target", "/"});
}

// The package must be on the bed before the policy names it, because a client may ask for it as
// soon as it sees the new policy. The bed's public key travels in the same policy, next to the
// version.
void order_version(const bed::Bed& bed, const std::string& version) {
  bed({"package", version, pack(version)});
  bed({"org", R"({"registration": {"version_config": {"target_client_version": ")" + version +
                  R"(", "public_key": ")" + bed({"package", "key"}) + R"("}}})"});
}

void start_updater(const bed::Mac& mac) {
  auto launchctl = [&](bed::Words words) {
    words.insert(words.begin(), platform::resolve("/bin/launchctl"));
    // The program's path now stands at index 0, so words[1] is the verb, as in "launchctl
    // bootstrap".
    bed::wait_until("launchctl " + words[1], [&] { return mac.run(words).status == 0; });
  };
  // From now on, the system starts it again whenever it ends.
  const std::string job = "/Library/LaunchDaemons/com.quorvane.vayl.updater.plist";
  std::string list = fs::read_to_string_nofollow(platform::resolve(job)).value();
  // Turns each false in the list into true, whatever its key. The search resumes at the place just
  // replaced, which no longer matches, so the loop ends after the last one.
  for (std::size_t at = 0; (at = list.find("<false/>", at)) != list.npos;)
    list.replace(at, 8, "<true/>");
  std::filesystem::remove(platform::resolve(job));  // others may have a link to it
  std::ofstream(platform::resolve(job)) << list;
  // The status is ignored, since bootout fails when the job is not loaded. The two calls after it
  // are repeated until they succeed, because a bootstrap soon after a bootout may be refused for a
  // while.
  mac.run({platform::resolve("/bin/launchctl"), "bootout", "system/com.quorvane.vayl.updater"});
  launchctl({"bootstrap", "system", job});
  launchctl({"kickstart", "system/com.quorvane.vayl.updater"});
}

// Good enough to be downloaded and accepted, but the installer fails on it. A request for it
// therefore reaches "downloaded" and, after install(), "installing installer_failed".
std::string pack_nothing(const std::string& version) {
  std::string file = package_path(version);
  std::ofstream(file) << "package com.quorvane.mirrowan.macos " << version << "\nno archive";
  return file;
}

// On macOS the owner of /dev/console is the user at the screen. Both paths have to exist before
// chown can give them to user 65534, and that user must have an account, from which the home is
// taken.
void log_in_as_nobody() {
  constexpr unsigned nobody = 65534;
  const std::string console = platform::resolve("/dev/console");
  const std::string home = platform::find_user(nobody)->home;
  std::filesystem::create_directories(platform::resolve("/dev"));
  std::filesystem::create_directories(home);
  std::ofstream(console).close();
  for (const std::string& owned : {console, home}) {
    if (::chown(owned.c_str(), nobody, nobody) != 0) throw std::runtime_error("chown " + owned);
  }
}

// Empty for the moment in which an installer replaces the app.
std::string installed_version() {
  // Reads the bundle and asks no process, so the answer changes with the files, possibly before a
  // new daemon runs.
  auto text =
      fs::read_nofollow(platform::resolve("/Applications/Quorvane Vayl.app/Contents/Info.plist"));
  if (!text) return "";  // two versions are just changing places
  auto list = plist::parse(*text);
  return *list.value().as_dictionary()->find("CFBundleShortVersionString")->as_string();
}

// Clears the request that is there before storing its own, so a newer object takes the place of an
// older one. The updater is notified last, when there is something for it to find.
UpdateRequest::UpdateRequest(const std::string& target, const std::string& public_key) {
  auto connection = database();
  clear_request(connection).value();
  create_request(connection, id_, target, installed_version(), public_key).value();
  std::ignore = notify_request_change();  // the updater's folder may not be there yet
}

// Leaves behind what an updater would have written by then, and notifies nobody. The request must
// still exist, as the versions are copied from it. For Downloading that is one status entry; for
// Installing or Verifying the request is also advanced to installation and the lock file is left
// in place.
void UpdateRequest::was_lost_while(UpdateStatus status) const {
  auto connection = database();
  const auto request = read_request(connection).value().value();
  append_status(connection, {.request_id = id_,
                             .status = status,
                             .target_version = request.target_version,
                             .rollback_version = request.rollback_version,
                             .timestamp = now()})
      .value();
  if (status != UpdateStatus::Installing && status != UpdateStatus::Verifying) return;
  advance_to_install(connection).value();
  std::filesystem::create_directories(paths::updater_data_dir());
  std::ofstream(installation_lock_path()) << "1";
}

// False also when another request has taken this one's place, since the ids are compared.
bool UpdateRequest::exists() const {
  auto connection = database();
  auto request = read_request(connection).value();
  return request && request->request_id == id_;
}

// The database is changed first, so that an updater woken by the notification sees the new state.
// Unlike in the constructor, the notification has to succeed here, so the updater's folder must
// exist.
void UpdateRequest::install() const {
  auto connection = database();
  advance_to_install(connection).value();
  notify_request_change().value();
}

void UpdateRequest::cancel() const {
  auto connection = database();
  cancel_request(connection, id_).value();
  notify_request_change().value();
}

// Looks at entries with this id, so those of an earlier request do not show. An error can come
// with a status that is not final: "installing installer_failed" is followed by another attempt.
std::string UpdateRequest::status() const {
  auto connection = database();
  auto latest = latest_status(connection, id_).value();
  if (!latest) return "";
  std::string text(record::text_of(latest->status));
  if (latest->error) text += " " + std::string(record::text_of(*latest->error));
  return text;
}

// Compares the whole text, so "error" does not match "error download_failed". A status that passes
// between two looks is missed; the last one seen goes into the exception.
void UpdateRequest::wait_for_status(const std::string& wanted) const {
  std::string seen;
  try {
    wait_patiently("the status " + wanted, [&] { return (seen = status()) == wanted; });
  } catch (const std::runtime_error& error) {
    throw std::runtime_error(std::string(error.what()) + "; last seen: " + seen);
  }
}

namespace {

using testing::IsEmpty;

const std::string next = "2026.9.3928.0";

class Updater : public Product {
 protected:
  // The database must be migrated before the first UpdateRequest writes to it. before_ is read
  // while nothing has been installed yet, for expect_unchanged to compare with.
  void SetUp() override {
    if (!bed) return;
    mac.program("vayl-updater");
    paths::create_data_dir().value();
    vayl_db::run_migrations(paths::vayl_db_path()).value();
    before_ = installed_version();
  }

  // Started directly and not by launchd, so nothing brings it back and a test can check its exit
  // status. A test that runs a second one stops the first beforehand.
  void run_updater() { updater_.emplace(mac.start({mac.program("vayl-updater")})); }
  // The bed offers the file as the next version, whatever version the file itself states.
  void offer(const std::string& file, const bed::Words& options = {}) {
    bed::Words words = {"package", next, file};
    words.insert(words.end(), options.begin(), options.end());
    bed(words);
  }
  UpdateRequest request() { return UpdateRequest(next, bed({"package", "key"})); }

  // Whatever went wrong, the version before works and nothing is left over.
  void expect_unchanged() {
    EXPECT_EQ(installed_version(), before_);
    // The description could be intact beside damaged programs, so one of them has to run.
    EXPECT_THAT(mac.run({mac.program("vayl-cli"), "--version"}).output,
                testing::HasSubstr(before_));
    // The packages may go a little later than the status is written, hence the waiting. The lock
    // is looked at once, after that.
    bed::wait_until("the packages to go",
                    [] { return std::filesystem::is_empty(paths::updater_packages_dir()); });
    EXPECT_FALSE(std::filesystem::exists(installation_lock_path()));
  }

  std::optional<bed::Process> updater_;

 private:
  std::string before_;
};

TEST_F(Updater, RefusesWhatItCannotTrust) {
  run_updater();
  struct Case {
    std::string version;  // of the package that is offered as the next one
    bed::Words options;
    std::string key;
    std::string status;
  };
  const std::string key = bed({"package", "key"}), other_key = std::string(43, 'A') + "=";
  // Four refusals with one status: an altered package, a key that is not the bed's, text that is
  // no key, and a file that states 2026.9.3000.0 but is offered as 2026.9.3928.0. The last case
  // shows that the same process still accepts a good package afterwards.
  const Case cases[] = {{next, {"--altered"}, key, "error signature_invalid"},
                        {next, {}, other_key, "error signature_invalid"},
                        {next, {}, "no key", "error signature_invalid"},
                        {"2026.9.3000.0", {}, key, "error signature_invalid"},
                        {next, {}, key, "downloaded"}};
  for (const Case& each : cases) {
    offer(pack_nothing(each.version), each.options);
    UpdateRequest request(next, each.key);
    request.wait_for_status(each.status);
    // A downloaded package is kept for its installation, so the request has to end before the
    // folder can become empty.
    if (each.status == "downloaded") {
      request.cancel();
      request.wait_for_status("cancelled");
    }
    expect_unchanged();
  }
  EXPECT_EQ(updater_->stop().status, 0);
}

TEST_F(Updater, TriesAgainAfterFaultsThatMayPass) {
  offer(pack_nothing(next));
  bed({"script", "download", "503"});
  bed({"script", "download", "--cut"});
  UpdateRequest recovered = request();
  run_updater();
  recovered.wait_for_status("downloaded");
  // One for the 503, one for the transfer that was cut, and one that succeeded.
  EXPECT_EQ(bed.requests("download").size(), 3);

  bed({"script", "download", "503", "--times", "0"});
  UpdateRequest failed = request();
  failed.wait_for_status("error download_failed");
  // The count runs on through the test: 7 less the 3 from before makes four attempts until the
  // updater gives up.
  EXPECT_EQ(bed.requests("download").size(), 7);

  bed({"script", "clear"});
  UpdateRequest missing("2026.9.9999.0", bed({"package", "key"}));
  missing.wait_for_status("error download_failed");
  // 8 less 7 is a single attempt: the bed has no such version, and asking again would not help.
  EXPECT_EQ(bed.requests("download").size(), 8);
  expect_unchanged();
}

TEST_F(Updater, StopsAtOnceWhenItIsTold) {
  offer(pack_nothing(next));
  run_updater();
  // Holds each download open, so that the cancellation and the stop below both hit one that is
  // under way.
  bed({"script", "download", "--delay", "10m", "--times", "0"});
  UpdateRequest cancelled = request();
  bed.wait_for_request("download");
  cancelled.cancel();
  cancelled.wait_for_status("cancelled");

  UpdateRequest interrupted = request();
  // The cancelled request has already made one download, so this has to wait for the second.
  bed.wait_for_request("download", 2);
  EXPECT_EQ(updater_->stop().status, 0);
  expect_unchanged();

  bed({"script", "clear"});
  run_updater();
  // The stop left the request open, and the new process takes it up without being asked again.
  interrupted.wait_for_status("downloaded");
}

TEST_F(Updater, TellsTheDaemonOfAFullDiskOnceThereIsRoomForIt) {
  const Disk disk;
  // SetUp prepared the database before this disk was there, so it is done again.
  vayl_db::run_migrations(paths::vayl_db_path()).value();
  // The answer comes 3 s after the request, which leaves time to fill the disk first. The 5 s of
  // sleep below outlast it, so the download fails while nothing can be written.
  bed({"script", "download", "404", "--delay", "3s"});
  run_updater();
  UpdateRequest request = this->request();
  bed.wait_for_request("download");
  disk.fill();
  std::this_thread::sleep_for(std::chrono::seconds(5));
  EXPECT_TRUE(updater_->running());
  EXPECT_FALSE(std::filesystem::exists(paths::updater_status_sentinel_path()));
  disk.make_room();
  bed::wait_until("the daemon to be told",
                  [] { return std::filesystem::exists(paths::updater_status_sentinel_path()); });
  // Read without waiting: the status must be stored before the daemon is told, or the daemon would
  // find an old one.
  EXPECT_EQ(request.status(), "error download_failed");
  expect_unchanged();
  EXPECT_EQ(updater_->stop().status, 0);
}

TEST_F(Updater, ThatWasKilledLeavesTheVersionBeforeAndSaysSo) {
  offer(pack_nothing(next));
  run_updater();
  UpdateRequest downloaded = request();
  downloaded.wait_for_status("downloaded");
  updater_->stop(SIGKILL);
  run_updater();
  downloaded.wait_for_status("error download_failed");
  expect_unchanged();

  UpdateRequest installing = request();
  installing.wait_for_status("downloaded");
  installing.install();
  // Lasts until the installer's second attempt, so the kill hits an installation that has failed
  // once and is not yet given up.
  installing.wait_for_status("installing installer_failed");
  updater_->stop(SIGKILL);
  run_updater();
  installing.wait_for_status("error post_install_version_mismatch");
  expect_unchanged();
}

TEST_F(Updater, TakesNoVersionForInstalledOfWhichHalfIsMissing) {
  offer(pack_nothing(next));
  run_updater();
  UpdateRequest installing = request();
  installing.wait_for_status("downloaded");
  installing.install();
  installing.wait_for_status("installing installer_failed");
  updater_->stop(SIGKILL);

  const std::string description =
      platform::resolve("/Applications/Quorvane Vayl.app/Contents/Info.plist");
  std::string text = fs::read_to_string_nofollow(description).value();
  const std::string before = installed_version();
  // Changes the stated version and leaves the programs as they are. The loop relies on the next
  // version not containing the one before.
  for (std::size_t at = 0; (at = text.find(before, at)) != text.npos;)
    text.replace(at, before.size(), next);
  std::filesystem::remove(description);
  std::ofstream(description) << text;
  ASSERT_EQ(installed_version(), next);
  run_updater();
  // The description names the wanted version, yet the updater must not report "completed" on that
  // alone.
  installing.wait_for_status("error post_install_version_mismatch");
}

TEST_F(Updater, ThatWasKilledWhileTheInstallerRunsWaitsForIt) {
  // The package brings the path by which people start the collector.
  const std::string collector = platform::resolve("/usr/local/bin/vayl-diag");
  std::filesystem::remove(collector);
  offer(pack(next));
  run_updater();
  UpdateRequest installing = request();
  installing.wait_for_status("downloaded");
  installing.install();
  const std::string installer = platform::resolve("/usr/sbin/installer");
  bed::wait_until("the installer",
                  [&] { return mac.run({"pgrep", "--full", installer}).status == 0; });
  updater_->stop(SIGKILL);
  // The installer must still be at work here, or the second updater would have nothing to wait
  // for.
  EXPECT_NE(installed_version(), next);
  run_updater();
  installing.wait_for_status("completed");
  EXPECT_EQ(installed_version(), next);
  EXPECT_TRUE(std::filesystem::exists(collector));
  EXPECT_EQ(updater_->wait().status, 1);  // so that the system starts the new one
}

TEST_F(Updater, LeavesTheVersionBeforeWhenTheInstallerFails) {
  offer(pack_nothing(next));
  UpdateRequest failing = request();
  run_updater();
  failing.wait_for_status("downloaded");
  failing.install();
  failing.wait_for_status("installing installer_failed");
  EXPECT_TRUE(std::filesystem::exists(installation_lock_path()));
  std::this_thread::sleep_for(std::chrono::seconds(55));  // until the installer's second attempt
  failing.wait_for_status("error post_install_version_mismatch");
  expect_unchanged();
  // The updater ends by itself with 1 after a failed installation too, whereas a stop gives 0.
  EXPECT_EQ(updater_->wait().status, 1);
  std::filesystem::directory_iterator logs(paths::updater_installer_logs_dir());
  // One log for each of the two attempts.
  EXPECT_EQ(std::distance(begin(logs), end(logs)), 2);
}

}  // namespace
}  // namespace scenarios
