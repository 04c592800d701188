#include "actor_managed_deployment/updater_job.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include "async/blocking.h"
#include "child_process/command.h"
#include "child_process/running.h"
#include "error/try.h"
#include "events/log.h"
#include "fs/atomic_write.h"
#include "fs/file.h"
#include "platform/paths.h"
#include "plist/plist.h"
#include "text/utf8.h"

namespace actor_managed_deployment {

using async::Task;

namespace {

constexpr auto service = "system/com.quorvane.vayl.updater";
constexpr auto executable = "/Applications/Quorvane Vayl.app/Contents/Resources/vayl-updater";
constexpr auto property_list = "/Library/LaunchDaemons/com.quorvane.vayl.updater.plist";
constexpr int no_such_process = 3, no_such_service = 113;
// The system gives the updater 20 seconds to end.
constexpr auto time_limit = std::chrono::seconds(60);

struct LaunchctlError {
  std::string text;
  bool is_not_loaded = false;  // the job, so that there is nothing to unload

  const std::string& to_text() const { return text; }
};

Task<std::expected<void, LaunchctlError>> launchctl(std::vector<std::string> arguments) {
  const std::string words = fmt::format("launchctl {}", fmt::join(arguments, " "));
  auto result = co_await child_process::run_command_with_timeout(
      child_process::CommandLine(
          {.program = platform::resolve("/bin/launchctl"), .arguments = std::move(arguments)}),
      time_limit);
  if (result.outcome != child_process::CommandResult::Outcome::completed)
    co_return std::unexpected(LaunchctlError{"failed to run " + words + ": " + result.error});
  if (result.status.success()) co_return {};
  const int code = result.status.code().value_or(0);
  co_return std::unexpected(
      LaunchctlError{fmt::format("'{}' failed with {}: {}{}", words, result.status.to_text(),
                                 text::lossy_utf8(result.output), text::lossy_utf8(result.error)),
                     code == no_such_process || code == no_such_service});
}

// Whether the system runs the updater by itself. The rest of the list belongs to the installation.
error::Result<> rewrite_updater_plist(bool arm) {
  const std::string path = platform::resolve(property_list);
  const std::string shown = property_list;
  auto bytes = TRY(fs::read_nofollow(path), "failed to open updater plist " + shown);
  auto list = TRY(plist::parse(bytes), "failed to parse updater plist " + shown);
  auto* job = std::get_if<plist::Dictionary>(&list);
  if (!job) return std::unexpected("updater plist root is not a dictionary");
  job->set("RunAtLoad", arm);
  job->set("KeepAlive", arm);
  auto text = TRY(plist::to_xml(list), "failed to serialize updater plist");
  TRY(fs::atomic_write_with(path, text, {.world_readable = true}),
      "failed to write updater plist " + shown);
  return {};
}

Task<error::Result<>> rewrite(bool arm) {
  co_return co_await async::blocking([arm] { return rewrite_updater_plist(arm); });
}

Task<error::Result<>> load_and_start() {
  CO_TRY(co_await launchctl({"bootstrap", "system", property_list}),
         "failed to load updater launchd job");
  CO_TRY(co_await launchctl({"kickstart", service}), "failed to start updater launchd job");
  co_return {};
}

Task<error::Result<>> activate() {
  if (auto unloaded = co_await launchctl({"bootout", service}); !unloaded)
    LOG_DEBUG("Updater launchd job was not loaded").with("err", unloaded.error());
  CO_TRY(co_await rewrite(true), "failed to arm updater launchd plist");
  auto started = co_await load_and_start();
  if (started) co_return {};
  std::ignore = co_await launchctl({"bootout", service});
  if (auto restored = co_await rewrite(false); !restored)
    LOG_ERROR("Failed to restore dormant updater plist").with("err", restored.error());
  co_return started;
}

Task<error::Result<>> resume() {
  auto running = CO_TRY(co_await async::blocking(
      [] { return child_process::processes_running(platform::resolve(executable)); }));
  if (!running.empty()) co_return {};
  LOG_INFO("No updater runs to finish the installation, starting it");
  co_return co_await activate();
}

Task<error::Result<>> deactivate() {
  auto dormant = co_await rewrite(false);
  auto unloaded = co_await launchctl({"bootout", service});
  CO_TRY(std::move(dormant), "failed to restore dormant updater launchd plist");
  if (!unloaded && unloaded.error().is_not_loaded) {
    LOG_DEBUG("Updater launchd job was not loaded").with("err", unloaded.error());
    co_return {};
  }
  CO_TRY(std::move(unloaded), "failed to unload updater launchd job");
  co_return {};
}

}  // namespace

UpdaterJob updater_job() {
  return {.activate = activate, .resume = resume, .deactivate = deactivate};
}

}  // namespace actor_managed_deployment
