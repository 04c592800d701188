#include "vayl_updater/uninstall_teardown.h"

#include <fmt/format.h>

#include <cstdio>

#include "events/log.h"
#include "paths/paths.h"
#include "platform/paths.h"
#include "vayl_updater/committed_cleanup.h"
#include "vayl_updater/progress.h"

namespace vayl_updater {

using Outcome = UninstallTeardownOutcome;

namespace {

Outcome terminate(std::string_view site, const error::Error& error, Outcome outcome) {
  LOG_ERROR("manual uninstall teardown terminated").with("failure_site", site).with("error", error);
  fmt::print(stderr, "The uninstallation has failed: {}\n", error.to_text());
  return outcome;
}

}  // namespace

async::Task<Outcome> run_uninstall_teardown(supervision::ShutdownHandle* shutdown) {
  std::optional waiting = tell_if_slow(
      "Waiting for the app to remove the packet-tunnel extension and the VPN configuration.");
  auto session = co_await run_entitled_teardown(TeardownMode::uninstall, shutdown);
  waiting.reset();
  if (!session) co_return terminate("entitled_teardown", session.error(), Outcome::Indeterminate);
  if (session->outcome == Outcome::ExplicitFailure) {
    if (auto restored = co_await restore_pinned_gui(*session, shutdown); !restored)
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

  if (auto cleaned = co_await run_committed_cleanup(); !cleaned)
    co_return terminate("committed_cleanup", cleaned.error(), Outcome::Indeterminate);
  std::puts("Finished uninstallation.");
  co_return Outcome::SafeToProceed;
}

}  // namespace vayl_updater
