/*
 * Runs the installed app as a child process for one start or stop, and turns the way it ended into
 * an outcome or an error. run_installed checks that the app exists, spawns it with its signature
 * verified and hands the child to supervise, which limits its time. interpret then accepts an
 * outcome only if exit status, printed line and operation agree. describe turns either result into
 * text for logs.
 */
#include "actor_network_extension/headless_lifecycle.h"

#include <unistd.h>

#include <algorithm>

#include "async/time.h"
#include "child_process/verified_spawn.h"
#include "events/log.h"
#include "platform/paths.h"
#include "product/signatures.h"
#include "text/enum_table.h"

namespace actor_network_extension {

namespace {

using namespace std::chrono_literals;
using Error = HeadlessLifecycleError;

constexpr auto app_executable = "/Applications/Quorvane Vayl.app/Contents/MacOS/Quorvane Vayl";
constexpr auto time_limit = 60s;
constexpr int usage_status = 2;

// of_start and of_stop tell which operation may end with the outcome; interpret rejects it for the
// other one.
struct KnownOutcome {
  Outcome outcome;
  std::string_view name;
  bool of_start, of_stop;
};
// describe dereferences its search in this table without a check, so an outcome that a lifecycle
// returns needs a row here.
constexpr KnownOutcome known_outcomes[] = {
    {Outcome::completed, "Completed", true, true},
    {Outcome::systemExtensionActivationRequired, "SystemExtensionActivationRequired", true, false},
    {Outcome::disarmPersistedButDisconnectUnconfirmed, "DisarmPersistedButDisconnectUnconfirmed",
     false, true},
    {Outcome::failed, "Failed", true, true},
    {Outcome::indeterminate, "Indeterminate", true, true},
    {Outcome::vpnConfigurationApprovalRequired, "VpnConfigurationApprovalRequired", true, false},
    {Outcome::blockedBySystemPolicy, "BlockedBySystemPolicy", true, false},
    {Outcome::willCompleteAfterReboot, "WillCompleteAfterReboot", true, false},
};

// The status alone could be that of any program that failed: the line must say the same.
LifecycleResult interpret(const child_process::ChildOutput& ended, LifecycleOperation operation) {
  std::optional<int> code = ended.status.code();
  // With any output, status 2 falls through to UnexpectedResult, which keeps the text for the log.
  if (code == usage_status && ended.output.empty())
    return std::unexpected(Error{Error::ArgumentsRejected});
  bool is_stop = operation.kind == LifecycleOperation::stopAndDisarmOnDemand;
  for (const KnownOutcome& known : known_outcomes) {
    // A child ended by a signal has no code and so matches no row. Status 15 with the line for 15
    // gives BlockedBySystemPolicy after a start, but UnexpectedResult after a stop. The output
    // must match entirely.
    if (code == std::to_underlying(known.outcome) && (is_stop ? known.of_stop : known.of_start) &&
        ended.output == outcome_line(known.outcome))
      return known.outcome;
  }
  std::string status = code ? "exit status: " + std::to_string(*code)
                            : "signal: " + std::to_string(ended.status.signal().value_or(0));
  return std::unexpected(Error{Error::UnexpectedResult, status + ", stdout: " + ended.output});
}

}  // namespace

std::string describe(const LifecycleResult& result) {
  if (result)
    return std::string(std::ranges::find(known_outcomes, *result, &KnownOutcome::outcome)->name);
  // Indexed by Kind, so the names must stay in the order of that enum.
  static constexpr text::EnumTable<Error::Kind> names{{"NotInstalled", "VerifiedSpawn",
                                                       "Supervision", "ArgumentsRejected",
                                                       "UnexpectedResult", "TimedOut"}};
  const auto& [kind, detail] = result.error();
  return detail.empty() ? names[kind] : names[kind] + ("(" + detail + ")");
}

async::Task<LifecycleResult> run_installed(LifecycleOperation operation) {
  // Only ENOENT means that the app is missing. After any other failure the spawn is tried, and its
  // error says more.
  if (::access(platform::resolve(app_executable).c_str(), F_OK) != 0 && errno == ENOENT)
    co_return std::unexpected(Error{Error::NotInstalled});
  std::vector<std::string> arguments = operation.to_words();
  arguments.emplace(arguments.begin(), packet_tunnel_types::lifecycle_flag);
  auto app = co_await child_process::spawn_verified(platform::resolve(app_executable),
                                                    std::move(arguments),
                                                    std::string(product::app_requirement));
  if (!app) co_return std::unexpected(Error{Error::VerifiedSpawn, app.error().to_text()});
  co_return co_await supervise(*std::move(app), operation);
}

async::Task<LifecycleResult> supervise(child_process::SupervisedChild app,
                                       LifecycleOperation operation) {
  auto report = co_await async::timeout(time_limit, app.wait());
  if (!report) {
    // The app is ended and waited for before the return, so that a retry doesn't run beside it. If
    // that fails, the caller still gets TimedOut.
    if (auto cancelled = co_await app.cancel_and_wait(); !cancelled)
      LOG_WARN("Failed to cancel the headless lifecycle operation")
          .with("error", cancelled.error());
    co_return std::unexpected(Error{Error::TimedOut, std::to_string(time_limit.count()) + "s"});
  }
  // The outer value was the timeout's; this inner one is empty when the child could not be
  // supervised.
  if (!*report) co_return std::unexpected(Error{Error::Supervision, report->error().to_text()});
  co_return interpret(**report, operation);
}

}  // namespace actor_network_extension
