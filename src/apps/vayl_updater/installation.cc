/*
 * Carries out an update request: tears down what an older target cannot handle, runs the macOS
 * installer, and records each stage in the database. The exit status of the installer does not
 * settle the result; the version found in the installed bundle does, together with the package
 * receipt if the installer has failed or its status is unknown. A lock file marks the installation
 * while it lasts, and must be gone before the last status is recorded. The waiting functions serve
 * installations that this process did not start or did not see to their end; they go by that lock
 * and by the previous version that the package's scripts keep.
 */
#include "vayl_updater/installation.h"

#include <fmt/chrono.h>
#include <unistd.h>

#include <filesystem>

#include "async/join.h"
#include "async/select.h"
#include "async/time.h"
#include "child_process/command.h"
#include "child_process/running.h"
#include "child_process/supervised.h"
#include "error/try.h"
#include "events/log.h"
#include "fs/async.h"
#include "fs/directory.h"
#include "fs/remove.h"
#include "package_receipt/package_receipt.h"
#include "paths/paths.h"
#include "platform/paths.h"
#include "semver/version.h"
#include "text/utf8.h"
#include "vayl_updater/downgrade_teardown.h"
#include "vayl_updater/status.h"

namespace vayl_updater {

using namespace std::chrono_literals;
using namespace vayl_db::updater;
using async::Task;

namespace {

constexpr auto retry_delay = 60s;
constexpr auto longest_decision = 600s;  // of tools/package/settle
// After a power cut, until the system has started that script.
constexpr auto start_of_decision = 10s;
// As long as the daemon takes an installation for one that gets on.
constexpr auto longest_installation = 600s;

// Marks an installation until remove is called or the object ends. An empty path means that there
// is nothing to delete, so the destructor does nothing after an explicit remove.
class LockFile {
 public:
  static error::Result<LockFile> create() {
    const std::string path = installation_lock_path();
    TRY(fs::atomic_write_with(path, std::to_string(::getpid()), {.world_readable = true}),
        "failed to create lock file at " + path);
    LOG_DEBUG("Created lock file").with("path", path);
    return LockFile(path);
  }
  // Empties the source, whose destructor would otherwise delete the file while the new owner still
  // counts on it.
  LockFile(LockFile&& other) noexcept : path_(std::exchange(other.path_, {})) {}
  LockFile& operator=(LockFile&&) = delete;
  ~LockFile() { remove(); }

  void remove() {
    if (path_.empty()) return;
    auto removed = fs::remove_file_nofollow(path_);
    if (!removed && removed.error().kind() != error::IoKind::not_found)
      LOG_WARN("Failed to delete lock file").with("path", path_).with("err", removed.error());
    path_.clear();
  }

 private:
  explicit LockFile(std::string path) : path_(std::move(path)) {}

  std::string path_;
};

std::string installer_log_filename(const uuid::Uuid& request_id) {
  // The first eight characters of the id and the time in UTC, with hyphens in place of colons: an
  // id that begins with 3f2a9c10, at 14:05:09, gives a name that ends in "T14-05-09Z.log". A retry
  // comes at least 60 seconds later and so gets a file of its own.
  return fmt::format("{}_{:%Y-%m-%dT%H-%M-%S}Z.log", request_id.to_text().substr(0, 8),
                     std::chrono::floor<std::chrono::seconds>(async::wall_now()));
}

Task<> write_installer_log(std::string path, child_process::ChildOutput ended) {
  auto log = co_await fs::async_::open_append_nofollow(path);
  if (!log) {
    LOG_WARN("Failed to open installer log file").with("path", path);
    co_return;
  }
  auto written = log->write_all(fmt::format(
      "\n--- exit status: {} ---\n\n--- stdout ---\n{}\n--- stderr ---\n{}\n",
      ended.status.to_text(), text::lossy_utf8(ended.output), text::lossy_utf8(ended.error)));
  if (!written)
    LOG_WARN("Failed to write installer log").with("path", path).with("err", written.error());
}

Task<error::Result<>> run_installer(std::string package, uuid::Uuid request_id) {
  const std::string folder = paths::updater_installer_logs_dir();
  // Without a folder for its log, the installer is not started.
  CO_TRY(co_await fs::async_::create_dir_all_safe(folder),
         "failed to create installer logs dir " + folder);
  const std::string log = folder + "/" + installer_log_filename(request_id);
  auto installer = CO_TRY(
      child_process::spawn_supervised({.program = platform::resolve("/usr/sbin/installer"),
                                       .arguments = {"-verboseR", "-pkg", package, "-target", "/"},
                                       .output = async::Child::Stream::pipe,
                                       .error = async::Child::Stream::pipe}),
      "failed to launch macOS installer");
  auto ended = CO_TRY(co_await installer.wait(), "failed to launch macOS installer");
  // Copied before ended is moved away. The log is written ahead of the check below so that a
  // failed run has one too; trouble with the log is only warned about.
  const async::ExitStatus status = ended.status;
  co_await write_installer_log(log, std::move(ended));
  if (!status.success())
    co_return std::unexpected("installer exited with status " + status.to_text());
  LOG_INFO("Installer completed successfully").with("path", package).with("log", log);
  co_return {};
}

// The package's scripts make this file when they have brought back the version before, since the
// new one does not work here.
std::string refusal_path() { return paths::app_data_path() + "/refused"; }

// Runs the installer, and a second time if it fails.
Task<error::Result<>> run_installer_with_retry(ServiceContext* context, std::string package,
                                               UpdateRequestRow request) {
  // Otherwise a file left by an earlier installation would look like a refusal of this one, and
  // prevent the second try.
  std::ignore = fs::remove_file_nofollow(refusal_path());  // of an earlier version
  auto installed = co_await run_installer(package, request.request_id);
  if (installed) co_return installed;
  // The status stays Installing, as the request is not decided yet; only the first failure is
  // noted with it.
  std::ignore = record_status(context->database, request,
                              {.status = UpdateStatus::Installing,
                               .error = UpdateError::InstallerFailed,
                               .error_detail = installed.error().to_debug()});
  // A refused package has run and been undone because it does not work here, so it is not tried
  // again.
  if (std::filesystem::exists(refusal_path())) co_return installed;
  LOG_WARN("Installer failed, retrying after 60s").with("err", installed.error());
  // A value means that a shutdown was requested within the 60 seconds: the first failure stands,
  // and no second installer is started.
  if (co_await async::timeout(retry_delay, context->shutdown.requested())) co_return installed;
  co_return co_await run_installer(package, request.request_id);
}

// Also the installer must say that it has finished this version.
Task<bool> has_receipt_of(std::string version) {
  auto receipt = co_await package_receipt::version();
  co_return receipt.has_value() && semver::is_same_version(*receipt, version);
}

// The last status of the request, by what is installed now.
StatusUpdate judge(const UpdateRequestRow& request, bool is_whole) {
  auto version = package_receipt::bundle_version();
  if (!version) {
    LOG_ERROR("Failed to read installed version. Assuming VAYL is missing")
        .with("err", version.error());
    return {.status = UpdateStatus::Error,
            .error = UpdateError::PostInstallVaylMissing,
            .error_detail = version.error().to_debug()};
  }
  // With a target of 2026.9, a bundle of 2026.9 is Completed if is_whole holds, and otherwise an
  // error that calls it installed in part. A bundle of 2026.8 is a mismatch whatever is_whole
  // says.
  const bool is_target = semver::is_same_version(*version, request.target_version);
  if (is_target && is_whole) return {.status = UpdateStatus::Completed};
  return {.status = UpdateStatus::Error,
          .error = UpdateError::PostInstallVersionMismatch,
          .error_detail = is_target
                              ? "Version '" + *version + "' is installed only in part"
                              : "Installed version '" + *version + "' does not match target '" +
                                    request.target_version + "'"};
}

error::Result<RequestOutcome> conclude(vayl_db::Connection& database,
                                       const UpdateRequestRow& request, StatusUpdate verdict) {
  // Taken before verdict is moved from. A failed installation is still a successful result that
  // holds Failed; an error from here means that the status could not be recorded.
  const auto failure = verdict.error;
  TRY(record_status(database, request, std::move(verdict)));
  if (failure) return Failed{request.request_id, *failure};
  return Completed{request.target_version};
}

// The package's scripts keep the version before for as long as they run.
bool is_version_before_kept() {
  return std::filesystem::exists(paths::app_data_path() + "/installation");
}

// Whether the system runs the job that a power cut has left to it.
Task<bool> is_being_decided() {
  auto listed = co_await child_process::run_command_with_timeout(
      child_process::CommandLine({.program = platform::resolve("/bin/launchctl"),
                                  .arguments = {"list", "com.quorvane.vayl.installation"}}),
      start_of_decision);
  // launchctl lists a PID for a job only while it runs, so a job that is loaded but idle, or not
  // known at all, gives false.
  co_return listed.output.contains("\"PID\"");
}

}  // namespace

Task<error::Result<RequestOutcome>> handle_install(ServiceContext* context,
                                                   UpdateRequestRow request) {
  auto& database = context->database;
  // Read before Installing is recorded, which would then be the newest status in place of the one
  // that holds the package's path.
  auto downloaded = CO_TRY(latest_status(database, request.request_id));
  CO_TRY(record_status(database, request, {.status = UpdateStatus::Installing}));
  auto lock = CO_TRY(LockFile::create(), "failed to create lock file");

  // Runs under the lock, so that the teardown already counts as part of the installation.
  auto prepared = co_await prepare_for_install(request.target_version, &context->shutdown);
  if (!prepared) {
    LOG_ERROR("Pre-install teardown failed; package left unchanged")
        .with("error", prepared.error());
    lock.remove();
    co_return conclude(database, request,
                       {.status = UpdateStatus::Error,
                        .error = UpdateError::PreInstallTeardownFailed,
                        .error_detail = prepared.error().to_debug()});
  }

  const std::string package = downloaded ? downloaded->installer_path : "";
  auto installed = co_await run_installer_with_retry(context, package, request);
  StatusUpdate verifying{.status = UpdateStatus::Verifying};
  if (!installed) {
    LOG_ERROR("Installer failed, retries exhausted").with("err", installed.error());
    verifying.error = UpdateError::InstallerFailed;
    verifying.error_detail = installed.error().to_debug();
  }
  // The installer has already run, so a status that cannot be written must not keep the result
  // from being judged.
  if (auto recorded = record_status(database, request, std::move(verifying)); !recorded)
    LOG_ERROR("Failed to record Verifying; verifying anyway").with("error", recorded.error());

  // The receipt is asked only when the installer has failed. If it and the bundle both show the
  // target version, the request still ends as Completed.
  const bool is_whole = installed || co_await has_receipt_of(request.target_version);
  // An error in the verdict opens the app again, but only if a teardown took place; otherwise
  // prepared holds no session.
  StatusUpdate verdict = judge(request, is_whole);
  // Before the last status, after which the daemon ends this process.
  if (*prepared && verdict.error) co_await restore_gui(**prepared, &context->shutdown);
  lock.remove();
  co_return conclude(database, request, std::move(verdict));
}

Task<error::Result<RequestOutcome>> finish_install(ServiceContext* context,
                                                   UpdateRequestRow request) {
  // No exit status is left from the earlier run, so the receipt has to show that the installer
  // finished. An installer still at work would be judged by what it has done so far.
  const bool is_whole = co_await has_receipt_of(request.target_version);
  co_return conclude(context->database, request, judge(request, is_whole));
}

// The lock stands for an installation by handle_install, the kept version for any run of the
// package's scripts, an administrator's included.
bool is_being_installed() { return installation_lock_exists() || is_version_before_kept(); }

Task<> wait_for_last_installer() {
  // The wait below goes by the installer program, not by its package. Without this check it could
  // wait for the installation of some other product.
  if (!is_being_installed()) co_return;
  std::ignore = co_await child_process::wait_for_process_exit(
      async::after(longest_installation), platform::resolve("/usr/sbin/installer"));
}

// An installer that has stopped halfway leaves a version that nobody decides about before the next
// start of the system.
Task<> wait_for_decision() {
  // Both limits count from now and are not added up.
  const async::Instant begun = async::after(start_of_decision),
                       end = async::after(longest_decision);
  // For the first 10 seconds the kept version alone is reason to wait, as the job may not have
  // started. After that the job must be running too: at 12 seconds without a PID the wait ends,
  // and at 600 it ends in any case.
  while (is_version_before_kept() && async::now() < end &&
         (async::now() < begun || co_await is_being_decided()))
    co_await async::sleep(1s);
}

}  // namespace vayl_updater
