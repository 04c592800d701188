#include "vayl_updater/client_removal.h"

#include <fmt/format.h>
#include <fmt/ranges.h>
#include <sys/stat.h>

#include <cstdio>
#include <filesystem>

#include "async/blocking.h"
#include "async/time.h"
#include "child_process/running.h"
#include "child_process/user_session.h"
#include "error/try.h"
#include "events/log.h"
#include "fs/directory.h"
#include "fs/remove.h"
#include "keychain/passwords.h"
#include "paths/paths.h"
#include "platform/login_item_path.h"
#include "platform/paths.h"
#include "root_ca/account_cert_store.h"
#include "vayl_ipc/client.h"
#include "vayl_updater/installation.h"
#include "vayl_updater/network_restoration.h"
#include "vayl_updater/progress.h"

namespace vayl_updater {

using namespace std::chrono_literals;
using async::Task;

namespace {

// More than the system takes to kill a daemon that does not end.
constexpr auto tool_limit = 60s;
// An installation or a crash may have ended the daemon just now.
constexpr auto daemon_start_limit = 20s;
constexpr auto preferences_domain = "com.quorvane.mirrowan.macos";
constexpr auto app_bundle = "/Applications/Quorvane Vayl.app";

struct LaunchDaemon {
  std::string label;
  std::string executable;
};
const LaunchDaemon updater = {"com.quorvane.vayl.updater", "vayl-updater"};
const LaunchDaemon daemon = {"com.quorvane.mirrowan.macos.vayl.daemon", "QuorvaneVayl"};
// The script that finishes an installation after a power cut, and so would bring a version back.
const LaunchDaemon installation = {"com.quorvane.vayl.installation", "settle"};

class CleanupFailures {
 public:
  void record(std::string_view step, const error::Error& error) {
    LOG_ERROR("committed uninstall cleanup step failed")
        .with("cleanup_step", step)
        .with("error", error);
    lines_.push_back(fmt::format("{}: {}", step, error.message()));
    fmt::print(stderr, "warning: {}\n", lines_.back());
  }
  template <class T>
  void check(std::string_view step, const T& result) {
    if (!result) record(step, result.error());
  }

  error::Result<> finish() const {
    if (lines_.empty()) return {};
    return std::unexpected("committed uninstall cleanup finished incomplete: " +
                           fmt::format("{}", fmt::join(lines_, "; ")));
  }

 private:
  std::vector<std::string> lines_;
};

// Runs a program, ignores its output and returns its exit status. Kills it after `tool_limit`.
Task<error::Result<async::ExitStatus>> command_status(async::Child::Command command) {
  const std::string failure = "failed to execute " + platform::unresolve(command.program);
  auto child = CO_TRY(async::Child::start(command), failure);
  auto ended = co_await async::timeout(tool_limit, child.wait());
  if (!ended) co_return std::unexpected(failure + ": it does not end");
  co_return CO_TRY(*std::move(ended), failure);
}

Task<error::Result<async::ExitStatus>> launchctl(std::string command, std::string target) {
  return command_status({.program = platform::resolve("/bin/launchctl"),
                         .arguments = {std::move(command), std::move(target)}});
}

// The calling process may be one of the job's program; it goes on.
Task<error::Result<>> end_launch_daemon(LaunchDaemon job) {
  const std::string target = "system/" + job.label;
  auto status = CO_TRY(co_await launchctl("bootout", target));
  if (!status.success()) {
    LOG_DEBUG("launchctl bootout reported a non-zero status")
        .with("service", target)
        .with("status", status);
  }
  CO_TRY(co_await child_process::stop_processes(
      platform::resolve(std::string(app_bundle) + "/Contents/Resources/" + job.executable), 5s,
      1s));
  co_return {};
}

// Without its property list, the system does not start the job any more.
error::Result<> remove_property_list(const LaunchDaemon& job) {
  const std::string list = "/Library/LaunchDaemons/" + job.label + ".plist";
  TRY(fs::remove_path_under_nofollow(platform::resolve("/"), list.substr(1)),
      "failed to remove " + list);
  return {};
}

bool is_registered() {
  std::error_code unreadable;
  return std::filesystem::exists(paths::system_reg_config_path(), unreadable);
}

// Fails only for a daemon that cannot be reached. The result is whether the service knows that the
// device is gone.
Task<error::Result<bool>> retire_device() {
  auto client = CO_TRY(co_await vayl_ipc::AsyncIpcClient::connect());
  auto deleted = co_await client.send(vayl_ipc::request::RetireDevice{});
  if (!deleted && std::holds_alternative<vayl_ipc::ChannelError>(deleted.error()))
    co_return std::unexpected(deleted.error().to_text());
  if (!deleted) LOG_WARN("daemon did not delete registration").with("error", deleted.error());
  co_return deleted.has_value();
}

// The service is told, too. If that fails, the removal goes on all the same, with a warning. A
// daemon with a service token would enrol again at once, so this one is told to enrol no more.
Task<> delete_registration() {
  tell("Deleting registration.");
  const bool was_registered = is_registered();
  const auto waiting = tell_if_slow("Waiting for the client's service to answer.");
  auto started = co_await launchctl("kickstart", "system/" + daemon.label);
  const bool is_loaded = started && started->success();
  const auto deadline = async::after(is_loaded ? daemon_start_limit : 0s);
  auto retired = co_await retire_device();
  while (!retired && async::now() < deadline) {
    co_await async::sleep(500ms);
    retired = co_await retire_device();
  }
  if (!retired)
    LOG_WARN("could not connect to daemon to delete registration").with("error", retired.error());
  if (retired ? *retired : !was_registered) co_return;
  // The log with the reason is deleted with the client.
  std::fputs(
      "warning: the service could not be told that this device is gone; if it belongs to an "
      "organization, remove this device in its dashboard\n",
      stderr);
}

// The settings that are restored next need some room, which a full disk may lack. The log of this
// program stays, since it tells what goes wrong from here on.
void delete_logs() {
  for (const auto& [name, path] : paths::all_app_log_paths()) {
    if (path != paths::updater_log_path()) std::ignore = fs::remove_file_nofollow(path);
  }
}

void delete_keychain_entries(CleanupFailures& failures) {
  failures.check("delete VAYLSecret System keychain entries",
                 keychain::delete_generic_passwords("VAYLSecret"));
  failures.check("delete VAYLClient System keychain entries",
                 keychain::delete_generic_passwords("VAYLClient", "VAYL"));
}

void remove_directory(CleanupFailures& failures, std::string_view step, const std::string& path) {
  auto removed = fs::remove_dir_all_nofollow(path);
  if (removed || removed.error().kind() == error::IoKind::not_found) return;
  failures.record(step, platform::unresolve(path) + ": " + removed.error().to_text());
}

// Support's shortcut to the collector of diagnostics. A program of that name may be somebody
// else's.
void remove_shortcut(CleanupFailures& failures) {
  const std::string folder = platform::resolve("/usr/local/bin");
  std::error_code no_link;
  const auto target = std::filesystem::read_symlink(folder + "/vayl-diag", no_link);
  if (no_link || !target.string().contains(app_bundle)) return;
  failures.check("remove the link to vayl-diag",
                 fs::remove_path_under_nofollow(folder, "vayl-diag"));
}

Task<> forget_package_receipt(CleanupFailures* failures) {
  constexpr auto step = "forget Quorvane Vayl package receipt";
  auto status = co_await command_status({.program = platform::resolve("/usr/sbin/pkgutil"),
                                         .arguments = {"--forget", preferences_domain}});
  if (!status) {
    failures->record(step, "failed to run pkgutil --forget: " + status.error().to_text());
  } else if (!status->success()) {
    failures->record(step, "pkgutil --forget exited with " + status->to_text());
  }
}

Task<> clean_home(CleanupFailures* failures, std::string home) {
  failures->check("remove per-user Quorvane logs",
                  fs::remove_path_under_nofollow(home, "Library/Logs/Quorvane"));
  failures->check("remove per-user Quorvane preferences",
                  fs::remove_path_under_nofollow(
                      home, fmt::format("Library/Preferences/{}.plist", preferences_domain)));
  failures->check("remove the app's settings",
                  fs::remove_path_under_nofollow(home, ".config/Quorvane"));
  failures->check("remove the app's login item",
                  fs::remove_path_under_nofollow(home, std::string(platform::login_item_path())));
  failures->check("remove per-user VPN operation lock",
                  fs::remove_path_under_nofollow(
                      home, "Library/Application Support/com.quorvane.vayl.vpn-operation.lock"));
  struct stat owner;
  if (::lstat(home.c_str(), &owner) != 0)
    co_return failures->record("read user home directory owner", platform::last_error().error());
  if (owner.st_uid == 0) co_return;
  auto command = child_process::command_as_user(owner.st_uid, "/usr/bin/defaults");
  if (!command)
    co_return failures->record("build preferences-domain removal command", command.error());
  command->arguments.insert(command->arguments.end(), {"delete", preferences_domain});
  // The exit status does not count: the user may have no such domain.
  failures->check("remove per-user Quorvane preferences domain",
                  co_await command_status(*std::move(command)));
}

Task<> clean_homes(CleanupFailures* failures) {
  const std::string folder = platform::resolve("/Users");
  auto names = fs::read_dir(folder);
  if (!names) {
    if (names.error().kind() != error::IoKind::not_found)
      failures->record("enumerate user home directories", names.error());
    co_return;
  }
  for (const std::string& name : *names) {
    const std::string home = folder + "/" + name;
    struct stat entry;
    if (::lstat(home.c_str(), &entry) != 0) {
      failures->record("inspect user home directory", platform::last_error().error());
    } else if (S_ISDIR(entry.st_mode)) {
      co_await clean_home(failures, home);
    }
  }
}

}  // namespace

Task<> end_updates() {
  const auto waiting = tell_if_slow("Waiting until no update is being installed.");
  std::ignore = co_await end_launch_daemon(updater);
  co_await wait_for_last_installer();
}

Task<error::Result<>> remove_client() {
  CleanupFailures failures;
  co_await end_updates();
  co_await delete_registration();
  std::optional waiting = tell_if_slow("Waiting for the client's service to end.");
  // Before the daemon ends, whose absence would make the script start the version before.
  std::ignore = co_await end_launch_daemon(installation);
  const auto daemon_ended = co_await end_launch_daemon(daemon);
  waiting.reset();
  failures.check("retire system/" + daemon.label, daemon_ended);
  // Not before the daemon has ended, which could start these jobs again.
  for (const LaunchDaemon& job : {updater, installation}) {
    const auto ended = co_await end_launch_daemon(job);
    failures.check("retire system/" + job.label, ended ? remove_property_list(job) : ended);
  }
  delete_logs();
  failures.check("remove the daemon's socket",
                 fs::remove_path_under_nofollow(platform::resolve("/tmp"), "vayl_service"));
  const bool has_network = co_await async::blocking([&failures] {
    return restore_network(
        [&](std::string_view step, const error::Error& error) { failures.record(step, error); });
  });
  if (!has_network) {
    std::fputs("warning: the client's programs and data stay, so that this can be repeated\n",
               stderr);
    co_return failures.finish();
  }
  // Not before the network is restored: after a power cut the system starts the daemon, which does
  // that.
  if (daemon_ended) failures.check("retire system/" + daemon.label, remove_property_list(daemon));
  delete_keychain_entries(failures);
  remove_shortcut(failures);
  remove_directory(failures, "remove Quorvane Vayl application", platform::resolve(app_bundle));
  co_await forget_package_receipt(&failures);
  // The data folder lists them. This comes late because it writes, which a full disk may refuse.
  failures.check("remove the organisation's root certificates",
                 co_await root_ca::AccountCertStore::clear_all());
  remove_directory(failures, "remove system settings and logs", paths::app_data_path());
  co_await clean_homes(&failures);
  co_return failures.finish();
}

}  // namespace vayl_updater
