/*
 * Removes the client in an order that puts off what cannot be undone: it takes the removal lock,
 * ends running updates, has the app do its teardown, and deletes the client only if that gives
 * SafeToProceed. After ExplicitFailure the app is opened again; after Indeterminate it is not, and
 * the user is only told where to read more. Each way out returns an outcome that tells the caller
 * how far the Mac has been changed.
 */
#include "vayl_updater/uninstall_teardown.h"

#include <fmt/format.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdio>
#include <optional>

#include "events/log.h"
#include "events/subscriber.h"
#include "fs/lock.h"
#include "paths/paths.h"
#include "platform/paths.h"
#include "vayl_updater/client_removal.h"
#include "vayl_updater/progress.h"

namespace vayl_updater {

using Outcome = UninstallTeardownOutcome;

namespace {

Outcome terminate(std::string_view site, const error::Error& error, Outcome outcome) {
  LOG_ERROR("manual uninstall teardown terminated").with("failure_site", site).with("error", error);
  fmt::print(stderr, "The uninstallation has failed: {}\n", error.to_text());
  return outcome;
}

// Zero for a file that is missing.
ino_t file_number(const std::string& path) {
  struct stat file = {};
  return ::stat(path.c_str(), &file) == 0 ? file.st_ino : 0;
}

}  // namespace

async::Task<Outcome> run_uninstall_teardown(supervision::ShutdownHandle* shutdown) {
  // Each removal ends all other updaters, so that two would end each other halfway.
  const auto lock = fs::try_lock_exclusive(paths::app_data_path() + "/removal.lock");
  // Only a lock that is held elsewhere stops this removal; after any other error it goes on
  // without the lock.
  if (!lock && lock.error().kind() == error::IoKind::would_block) {
    std::fputs("The client is being removed already.\n", stderr);
    co_return Outcome::Indeterminate;
  }
  const std::string program =
      platform::resolve("/Applications/Quorvane Vayl.app/Contents/Resources/vayl-updater");
  // Read before end_updates(), because an update may still put a new file in place until that
  // returns. If the file is missing both times, 0 equals 0 and this process goes on.
  const ino_t own_file = file_number(program);
  co_await end_updates();
  if (file_number(program) != own_file) {
    // The app only obeys an updater whose file is the installed one.
    LOG_INFO("Another version has been installed, and continues the removal");
    // execl replaces the whole process, and events not yet written would go with it. It returns
    // only if it fails, and then this version does the removal.
    events::flush();
    ::execl(program.c_str(), "vayl-updater", "--uninstall-teardown", nullptr);
  }

  std::optional waiting = tell_if_slow(
      "Waiting for the app to remove the packet-tunnel extension and the VPN configuration.");
  auto session = co_await run_entitled_teardown(TeardownMode::uninstall, shutdown);
  waiting.reset();
  if (!session) co_return terminate("entitled_teardown", session.error(), Outcome::Indeterminate);
  if (session->outcome == Outcome::ExplicitFailure) {
    if (auto restored = co_await reopen_app(*session, shutdown); !restored)
      co_return terminate("restoration", restored.error(), Outcome::ExplicitFailure);
  }
  if (session->outcome != Outcome::SafeToProceed) {
    fmt::print(stderr,
               "The client stays: its app could not remove the packet-tunnel extension and the VPN "
               "configuration. {}{} says more.\n",
               session->is_disturbed ? "Log the user out first, who has ended it. " : "",
               platform::unresolve(paths::updater_log_path()));
    co_return session->outcome;
  }

  // The app has done its part by now, so a failure can leave the client half removed and is
  // Indeterminate, not ExplicitFailure.
  if (auto cleaned = co_await remove_client(); !cleaned)
    co_return terminate("committed_cleanup", cleaned.error(), Outcome::Indeterminate);
  std::puts("Finished uninstallation.");
  co_return Outcome::SafeToProceed;
}

}  // namespace vayl_updater
