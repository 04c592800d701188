/*
 * Ends the running app, runs its executable for the teardown, and notes in a TeardownSession what
 * is needed to undo the ending. The first run is for the console user, if there is one; should it
 * give no outcome, a run as root follows. restore_pinned_gui takes the finished session and opens
 * the app for that same user, so it belongs after run_entitled_teardown. Both use the shutdown
 * handle while they wait, so it must outlive them.
 */
#include "vayl_updater/teardown_session.h"

#include "async/join.h"
#include "async/select.h"
#include "async/time.h"
#include "child_process/running.h"
#include "child_process/supervised.h"
#include "child_process/user_session.h"
#include "error/try.h"
#include "events/log.h"
#include "platform/paths.h"
#include "text/enum_table.h"
#include "vayl_updater/entitled_application.h"
#include "vpn_lifecycle/operation_lock.h"

namespace vayl_updater {

using namespace std::chrono_literals;
using async::on;
using async::Task;
using supervision::ShutdownHandle;

namespace {

constexpr auto restoration_limit = 10s;

}  // namespace

std::string_view to_text(UninstallTeardownOutcome outcome) {
  constexpr text::EnumTable<UninstallTeardownOutcome> names{
      {"SafeToProceed", "ExplicitFailure", "Indeterminate"}};
  return names[outcome];
}

Task<error::Result<TeardownSession>> run_entitled_teardown(TeardownMode mode,
                                                           ShutdownHandle* shutdown) {
  TeardownSession session{.console_user = CO_TRY(child_process::current_console_user())};
  std::optional<fs::ExclusiveFileLock> lock;
  // Without a console user the app runs as root, and takes this lock itself.
  if (session.console_user) {
    if (auto acquired = co_await vpn_lifecycle::acquire_vpn_operation_lock()) {
      lock = *std::move(acquired);
    } else {
      // The daemon has started an app that hangs. Like all others, that one is ended now.
      LOG_WARN("going on without root's VPN operation lock").with("error", acquired.error());
    }
  }
  // The wait for the lock can be long, so a shutdown is looked for here, before the first step
  // that changes anything; returning releases the lock.
  if (co_await async::poll_once(shutdown->requested()))
    co_return std::unexpected("shutdown requested before stopping the GUI");
  auto stopped = co_await child_process::stop_processes(platform::resolve(gui_executable), 1s, 4s);
  // A user can open the app again as fast as it is ended.
  if (!stopped) LOG_WARN("the application still runs; going on").with("error", stopped.error());
  // An app that could not be ended counts as running, so that restore_pinned_gui opens it in any
  // case.
  session.gui_was_running = stopped.value_or(true);
  auto outcome = co_await run_entitled_application(mode, session.console_user, shutdown);
  // An answer from the app, even ExplicitFailure, is final; only a run without one is repeated,
  // and not once a shutdown is requested.
  if (!outcome && session.console_user && !co_await async::poll_once(shutdown->requested())) {
    // Users can end or stop what runs as theirs, as often as they like.
    LOG_WARN("the application was ended before it was done; running it as root");
    // As root the app takes this lock itself, and could not get it while this process holds it.
    lock.reset();
    outcome = co_await run_entitled_application(mode, std::nullopt, shutdown);
    // An empty outcome differs from SafeToProceed too, so a root run without an answer also counts
    // as disturbed.
    session.is_disturbed = outcome != UninstallTeardownOutcome::SafeToProceed;
  }
  session.outcome = outcome.value_or(UninstallTeardownOutcome::Indeterminate);
  co_return session;
}

Task<error::Result<>> restore_pinned_gui(TeardownSession session, ShutdownHandle* shutdown) {
  if (!session.console_user || !session.gui_was_running) co_return {};
  auto command = CO_TRY(child_process::command_as_user(*session.console_user, "/usr/bin/open"),
                        "failed to build pinned GUI restoration command");
  command.arguments.insert(command.arguments.end(), {"-a", "/Applications/Quorvane Vayl.app"});
  auto child =
      CO_TRY(child_process::spawn_supervised(command), "failed to spawn pinned GUI restoration");

  auto ended = co_await async::select(
      on(shutdown->requested(),
         [] {
           return error::Result<async::ExitStatus>(
               std::unexpected("shutdown requested during pinned GUI restoration"));
         }),
      on(async::sleep(restoration_limit),
         [] {
           return error::Result<async::ExitStatus>(
               std::unexpected("pinned GUI restoration deadline expired"));
         }),
      on(child.wait(), [](auto report) -> error::Result<async::ExitStatus> {
        return TRY(std::move(report), "failed to wait for pinned GUI restoration").status;
      }));
  if (ended && ended->success()) co_return {};
  if (ended) co_return std::unexpected("pinned GUI restoration exited with " + ended->to_text());
  // Shutdown, deadline and a failed wait all lead here with the child possibly alive, so it is
  // ended and reaped before returning; if that fails as well, the error tells of both.
  if (auto reaped = co_await child.cancel_and_wait(); !reaped) {
    co_return std::unexpected(ended.error().context(
        "failed to cancel and reap pinned GUI restoration: " + reaped.error().to_text()));
  }
  co_return std::unexpected(ended.error());
}

}  // namespace vayl_updater
