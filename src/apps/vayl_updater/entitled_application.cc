/*
 * Runs the installed app as a child process that does a teardown, and turns its exit status into
 * an outcome. The app's file is checked first; then the app is spawned with one end of a socket
 * pair as its input, and awaited until it ends, a shutdown is requested or the time is up. Errors
 * of these steps are logged here and not passed on: a failed launch becomes ExplicitFailure, and a
 * child that could not be ended becomes Indeterminate.
 */
#include "vayl_updater/entitled_application.h"

#include <sys/socket.h>

#include "async/blocking.h"
#include "async/join.h"
#include "async/select.h"
#include "async/time.h"
#include "child_process/user_session.h"
#include "child_process/verified_spawn.h"
#include "error/try.h"
#include "events/log.h"
#include "platform/code_signature.h"
#include "platform/paths.h"
#include "platform/spawn.h"
#include "product/signatures.h"

namespace vayl_updater {

using namespace std::chrono_literals;
using async::on;
using async::Task;
using child_process::SupervisedChild;
using Outcome = UninstallTeardownOutcome;

namespace {

constexpr auto time_limit = 310s;  // more than the app takes for all that it does
constexpr int indeterminate_status = 2;

void report(const error::Error& error) {
  LOG_ERROR("manual uninstall teardown terminated")
      .with("failure_site", "entitled_application")
      .with("error", error);
}

struct Launched {
  SupervisedChild child;
  platform::Descriptor socket;  // closed when the child has ended
};

// A user's app is started by tools of the system, so only its file can be checked. That suffices
// for a program without root's rights.
Task<error::Result<>> require_entitled_executable() {
  co_return co_await async::blocking([]() -> error::Result<> {
    const std::string path = platform::resolve(gui_executable);
    auto checked =
        platform::check_file(path, *platform::parse_requirement(product::app_requirement));
    if (checked) return {};
    if (checked.error() == std::errc::no_such_file_or_directory)
      return std::unexpected("installed application executable " + std::string(gui_executable) +
                             " is missing");
    return std::unexpected(error::Error(checked.error())
                               .context("failed to inspect the installed application executable"));
  });
}

// Both ways of starting the app check its file. Only the app that runs as root is checked a second
// time, as a process, before it may run.
Task<error::Result<Launched>> launch(TeardownMode mode, std::optional<std::uint32_t> console_user,
                                     supervision::ShutdownHandle* shutdown) {
  CO_TRY(co_await require_entitled_executable());
  int ends[2];
  if (::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0)
    co_return std::unexpected(error::Error(platform::last_error().error())
                                  .context("failed to create the teardown caller socket pair"));
  // The command borrows the number of theirs, which closes when this function returns. From then
  // on only the child holds that end, and it reads end of file once ours is closed.
  platform::Descriptor ours(ends[0]), theirs(ends[1]);

  platform::Command command{.program = platform::resolve(gui_executable), .input = theirs.get()};
  if (console_user) {
    auto as_user = CO_TRY(child_process::command_as_user(*console_user, gui_executable),
                          "failed to build entitled application command");
    command.program = as_user.program;
    command.arguments = as_user.arguments;
  }
  // For a user the child is a tool of the system, which must run in order to start the app. As
  // root it is the app itself, held still until resume_verified has checked it.
  command.suspended = !console_user;
  // Added after the branch above, which replaces the whole list: for a user, the mode follows the
  // arguments that the system's tools need.
  command.arguments.emplace_back(mode == TeardownMode::uninstall ? "--uninstall-teardown"
                                                                 : "--downgrade-teardown");
  // Looks once without waiting. After this, a request is not looked at again until supervise,
  // which then has a child to end.
  if (co_await async::poll_once(shutdown->requested()))
    co_return std::unexpected("shutdown requested before entitled application spawn");
  constexpr auto failure = "failed to spawn entitled application";
  auto child = CO_TRY(async::Child::adopt(CO_TRY(platform::spawn(command), failure)), failure);
  if (console_user) co_return Launched{child_process::supervise(std::move(child)), std::move(ours)};
  co_return Launched{CO_TRY(co_await child_process::resume_verified(
                                std::move(child), std::string(product::app_requirement)),
                            failure),
                     std::move(ours)};
}

// Fails only when the child cannot be ended.
Task<error::Result<async::ExitStatus>> supervise(SupervisedChild child,
                                                 supervision::ShutdownHandle* shutdown) {
  using Ended = error::Result<async::ExitStatus>;
  // The first of the three to happen decides. A shutdown or the time limit gives an error, which
  // leads to the cancelling below; a child that has ended by itself gives its status and is left
  // alone.
  auto ended = co_await async::select(
      on(shutdown->requested(),
         [] {
           return Ended(std::unexpected("shutdown requested during entitled application teardown"));
         }),
      on(async::sleep(time_limit),
         [] { return Ended(std::unexpected("entitled application launch deadline expired")); }),
      on(child.wait(), [](auto report) -> Ended {
        return TRY(std::move(report), "failed to wait for entitled application").status;
      }));
  if (ended) co_return ended;
  auto reaped = co_await child.cancel_and_wait();
  // Once the child is reaped its status counts, and the reason for stopping it is dropped: an app
  // that still exits with 0 when cancelled after 310 seconds is taken to have finished.
  if (reaped) co_return reaped->status;
  co_return std::unexpected(ended.error().context(
      "failed to cancel and reap entitled application: " + reaped.error().to_text()));
}

}  // namespace

Task<std::optional<Outcome>> run_entitled_application(TeardownMode mode,
                                                      std::optional<std::uint32_t> console_user,
                                                      supervision::ShutdownHandle* shutdown) {
  auto launched = co_await launch(mode, console_user, shutdown);
  if (!launched) {
    report(launched.error());
    co_return Outcome::ExplicitFailure;
  }
  // Only the child is moved out. The socket stays in launched, and so remains open until this
  // function returns.
  auto status = co_await supervise(std::move(launched->child), shutdown);
  // The child may still be at work here, so nothing can be said about how far the teardown has
  // come.
  if (!status) {
    report(status.error());
    co_return Outcome::Indeterminate;
  }
  if (status->code() == 0) co_return Outcome::SafeToProceed;
  if (status->code() == 1) co_return Outcome::ExplicitFailure;
  // Status 2 gets here as well as those that are no answer of the app. All are logged, but 2 gives
  // Indeterminate, while another, such as 3, gives nothing.
  report("entitled application reported an unproven teardown state: " + status->to_text());
  // The system's tools that run it for a user turn a signal into a status of their own.
  if (status->code() != indeterminate_status) co_return std::nullopt;
  co_return Outcome::Indeterminate;
}

}  // namespace vayl_updater
