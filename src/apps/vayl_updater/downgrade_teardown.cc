/*
 * Readies an install of a version below 2026.9 by having the app tear down the system extension
 * first, and opens the app again when that does not succeed.
 */
#include "vayl_updater/downgrade_teardown.h"

#include "error/try.h"
#include "events/log.h"
#include "semver/version.h"

namespace vayl_updater {

using async::Task;

bool teardown_requirement(const std::string& target_version) {
  auto target = semver::Version::from_text(target_version);
  if (!target) {
    LOG_WARN("could not parse the target version").with("target_version", target_version);
    return false;
  }
  // Strictly below: 2026.8 asks for the teardown, 2026.9 itself does not.
  return *target < *semver::Version::from_text("2026.9");
}

Task<error::Result<std::optional<TeardownSession>>> prepare_for_install(
    std::string target_version, supervision::ShutdownHandle* shutdown) {
  // An empty value tells the caller that nothing was torn down, so there is no session to restore
  // later.
  if (!teardown_requirement(target_version)) co_return std::nullopt;
  LOG_INFO("target build must not run the system extension; tearing it down before install")
      .with("target_version", target_version);
  auto session = CO_TRY(co_await run_entitled_teardown(TeardownMode::downgrade, shutdown));
  if (session.outcome == UninstallTeardownOutcome::SafeToProceed) co_return session;
  // Done here because the caller gets only the error, and no session with which it could open the
  // app itself.
  co_await restore_gui(session, shutdown);
  co_return std::unexpected(
      "system extension teardown did not complete: " + std::string(to_text(session.outcome)) +
      (session.is_disturbed ? "; log the user out first" : ""));
}

Task<> restore_gui(TeardownSession session, supervision::ShutdownHandle* shutdown) {
  if (auto restored = co_await restore_pinned_gui(session, shutdown); !restored) {
    LOG_ERROR("failed to relaunch the application after a refused downgrade")
        .with("error", restored.error());
  }
}

}  // namespace vayl_updater
