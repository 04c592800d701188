/*
 * Runs the updater's main loop, which takes one request after another until an outcome or a
 * shutdown ends it. run_service() waits out the last installation, has Service::start() clear old
 * packages and open the database and the watcher, and then enters run(). There a change or a timer
 * leads to a read of the request row, handle_request() works on the request or settles it, and
 * conclude() logs the outcome and says whether to exit. A restarted process goes by the status
 * last recorded in the database.
 */
#include "vayl_updater/service.h"

#include <unistd.h>

#include "async/select.h"
#include "async/time.h"
#include "error/try.h"
#include "events/log.h"
#include "events/span.h"
#include "fs/directory.h"
#include "fs/limit.h"
#include "fs/remove.h"
#include "package_receipt/package_receipt.h"
#include "paths/paths.h"
#include "product/version.h"
#include "text/enum_table.h"
#include "vayl_updater/installation.h"
#include "vayl_updater/request_handler.h"
#include "vayl_updater/status.h"

namespace vayl_updater {

using namespace std::chrono_literals;
using namespace vayl_db::updater;
using async::on;
using async::Task;

std::string_view to_text(ExitReason reason) {
  constexpr text::EnumTable<ExitReason> names{
      {"Shutdown", "UpdateCompleted", "PostInstallVersionMismatch"}};
  return names[reason];
}

namespace {

// This is 50 * 1'048'576 = 52'428'800 bytes, or 50 MiB.
constexpr std::uint64_t most_installer_logs = 50 << 20;
constexpr auto database_retry_delay = 10s;

bool is_final(UpdateStatus status) {
  return status == UpdateStatus::Completed || status == UpdateStatus::Error ||
         status == UpdateStatus::Cancelled;
}

class Service {
 public:
  static Task<error::Result<Service>> start(supervision::ShutdownHandle* shutdown);

  Task<ExitReason> run() {
    std::optional<ExitReason> exit_reason;
    // Due at once, so that a request made before this process started is handled without waiting
    // for a change.
    async::Instant next_check = async::now();
    while (!exit_reason) {
      // A deadline serves once: the exchange puts `never` in its place, and from then on only a
      // change or the shutdown ends the wait, unless a line below sets a new one.
      if (!co_await wait_for_work(std::exchange(next_check, async::never))) break;
      auto request = read_request(context_.database);
      // Without a request the loop waits again. A read that failed goes on instead, as an error
      // that is logged and tried again 10 seconds later.
      if (request && !*request) continue;
      auto outcome = request ? co_await handle_request(**request)
                             : error::Result<RequestOutcome>(std::unexpected(request.error()));
      exit_reason = conclude(outcome ? *outcome : Rejected{outcome.error().to_debug()});
      // The last status may not have been recorded, because the disk was full or the database
      // locked. The daemon still waits for it.
      if (!outcome) next_check = async::after(database_retry_delay);
      // Overrides the retry delay. The handler may have consumed the event that announced the new
      // request, and then nothing else would wake the loop for it.
      if (request && is_replaced(**request)) next_check = async::now();
    }
    co_return exit_reason.value_or(ExitReason::Shutdown);
  }

 private:
  explicit Service(ServiceContext context) : context_(std::move(context)) {}

  // Returns after the daemon's next word, or at `latest`. False when this process is to end
  // instead.
  Task<bool> wait_for_work(async::Instant latest) {
    co_return co_await async::select(on(context_.shutdown.requested(),
                                        [] {
                                          LOG_INFO("Shutdown signal received");
                                          return false;
                                        }),
                                     on(context_.request_changes.next_event(), [] { return true; }),
                                     on(async::sleep_until(latest), [] { return true; }));
  }

  Task<error::Result<RequestOutcome>> handle_request(UpdateRequestRow request);
  Task<error::Result<RequestOutcome>> settle(UpdateRequestRow request);
  std::optional<ExitReason> conclude(const RequestOutcome& outcome);

  std::string target_version_for_diagnostics() {
    auto request = read_request(context_.database);
    return request && *request ? (*request)->target_version : "unknown";
  }

  // The handling of a request hears also of the next one, which it leaves alone.
  bool is_replaced(const UpdateRequestRow& request) {
    // A deleted row or a failed read is no replacement, so neither makes the loop check again at
    // once.
    auto current = read_request(context_.database);
    return current && *current && (*current)->request_id != request.request_id;
  }

  ServiceContext context_;
};

Task<> end_of_last_installation() {
  co_await wait_for_last_installer();
  co_await wait_for_decision();
}

// The package of the last installer must stay until that has ended, and only then is it known which
// version is installed. False when this process is to end first.
Task<bool> wait_for_last_installation(supervision::ShutdownHandle* shutdown) {
  co_return co_await async::select(on(shutdown->requested(), [] { return false; }),
                                   on(end_of_last_installation(), [] { return true; }));
}

// Runs after the last installer has ended, so a lock found now is stale. A missing lock or folder
// is no cause for a warning, and other failures do not keep the service from starting.
void clean_up_after_last_run() {
  const std::string lock = installation_lock_path();
  if (auto removed = fs::remove_file_nofollow(lock);
      !removed && removed.error().kind() != error::IoKind::not_found)
    LOG_WARN("Failed to delete stale lock file").with("path", lock).with("err", removed.error());
  const std::string logs = paths::updater_installer_logs_dir();
  if (auto limited = fs::enforce_dir_policy(logs, most_installer_logs);
      !limited && limited.error().kind() != error::IoKind::not_found) {
    LOG_WARN("Failed to enforce installer logs size limit")
        .with("path", logs)
        .with("err", limited.error());
  }
}

Task<error::Result<Service>> Service::start(supervision::ShutdownHandle* shutdown) {
  const std::string packages = paths::updater_packages_dir();
  // The last installer's package may lie in here, so run_service() must have waited for its end. A
  // failed removal is passed over, while a folder that cannot be created ends the start.
  std::ignore = fs::remove_dir_all_nofollow(packages);
  CO_TRY(fs::create_dir_all_safe(packages), "failed to create packages dir " + packages);
  auto database = CO_TRY(vayl_db::open(paths::vayl_db_path()));
  if (auto pruned = CO_TRY(prune_status(database)); pruned > 0)
    LOG_INFO("Pruned old status rows").with("pruned", pruned);
  const std::string sentinel = paths::updater_request_sentinel_path();
  // Watches before run() reads the row for the first time, so that a change in between is not
  // missed.
  auto watcher =
      CO_TRY(fs::FileWatcher::start(sentinel), "failed to watch request sentinel at " + sentinel);

  Service service({std::move(database), std::move(watcher), *shutdown});
  if (auto version = package_receipt::bundle_version(); !version) {
    LOG_ERROR("VAYL installation missing")
        .with("detection_site", "startup")
        .with("target_version", service.target_version_for_diagnostics())
        .with("error_detail", version.error().to_debug());
  }
  clean_up_after_last_run();
  LOG_INFO("Entering main loop");
  co_return service;
}

// Sorts a request by its latest status and its action. One with a final status is only announced
// again, one that has begun or does not ask for a download goes to settle(), and a new order to
// download gets a RequestHandler.
Task<error::Result<RequestOutcome>> Service::handle_request(UpdateRequestRow request) {
  SPAN_INFO(span, "handle_request").with("request_id", request.request_id);
  auto latest = CO_TRY(latest_status(context_.database, request.request_id));
  if (latest && is_final(latest->status)) {
    // The daemon clears a request when it hears of its end, so it may not have been told.
    CO_TRY(notify_status_change());
    co_return Rejected{"request " + request.request_id.to_text() +
                       " should not exist in the status table yet"};
  }
  // A process that is shut down during a download leaves Downloading behind, for example. The next
  // one finds that status here and settles the request as DownloadFailed, unless it was cancelled,
  // and does not resume it.
  if (latest || request.action != UpdateAction::Download) co_return co_await settle(request);

  LOG_INFO("Processing new request")
      .with("request_id", request.request_id)
      .with("target_version", request.target_version);
  RequestHandler handler(&context_, request);
  auto outcome = co_await handler.run();
  // The request may still lack a last status. If settle() fails as well, its error reaches run(),
  // which tries again after 10 seconds.
  if (!outcome) {
    LOG_ERROR("Update request cannot be handled").with("error", outcome.error());
    co_return co_await settle(request);
  }
  co_return outcome;
}

// Nobody works on this request any more, or has ever done so, and the daemon waits for its last
// status.
Task<error::Result<RequestOutcome>> Service::settle(UpdateRequestRow request) {
  auto& database = context_.database;
  auto latest = CO_TRY(latest_status(database, request.request_id));
  // Comes before the look at the action, since handle_cancel() would reject a cancel at these
  // stages without recording a last status.
  if (latest &&
      (latest->status == UpdateStatus::Installing || latest->status == UpdateStatus::Verifying))
    co_return co_await finish_install(&context_, request);
  if (request.action == UpdateAction::Cancel) co_return handle_cancel(database, request);
  CO_TRY(
      record_status(database, request,
                    {.status = UpdateStatus::Error,
                     .error = UpdateError::DownloadFailed,
                     .error_detail = "the updater ended before the package could be installed"}));
  co_return Failed{request.request_id, UpdateError::DownloadFailed};
}

// A value ends run(), while nullopt lets it go on to the next request. The visitor has an overload
// for each alternative of RequestOutcome, and a new alternative does not compile until it is
// handled here.
std::optional<ExitReason> Service::conclude(const RequestOutcome& outcome) {
  struct Conclusion {
    Service& service;

    std::optional<ExitReason> operator()(const Completed& completed) const {
      LOG_INFO("Update finished successfully").with("target_version", completed.target_version);
      return ExitReason::UpdateCompleted;
    }
    std::optional<ExitReason> operator()(const Cancelled& cancelled) const {
      LOG_INFO("Update cancelled, returning to idle").with("request_id", cancelled.request_id);
      return std::nullopt;
    }
    std::optional<ExitReason> operator()(const Failed& failed) const {
      LOG_ERROR("Update failed")
          .with("request_id", failed.request_id)
          .with("error", to_debug(failed.error));
      // The one failure that ends the process. After the others the service waits for the next
      // request.
      if (failed.error == UpdateError::PostInstallVersionMismatch)
        return ExitReason::PostInstallVersionMismatch;
      if (failed.error == UpdateError::PostInstallVaylMissing) {
        LOG_ERROR("VAYL installation missing")
            .with("detection_site", "post_install")
            .with("target_version", service.target_version_for_diagnostics());
      }
      return std::nullopt;
    }
    std::optional<ExitReason> operator()(const Rejected& rejected) const {
      LOG_ERROR("Update rejected").with("reason", rejected.reason);
      return std::nullopt;
    }
    // No status is written on this way out, so the next process finds the request as it stood.
    std::optional<ExitReason> operator()(Interrupted) const {
      LOG_INFO("Shutdown signal received");
      return ExitReason::Shutdown;
    }
  };
  return std::visit(Conclusion{*this}, outcome);
}

}  // namespace

// Gives an error only if the start fails, since run() deals with later ones itself. The caller in
// main turns all but Shutdown into a failing exit status, upon which the system starts the service
// again.
Task<error::Result<ExitReason>> run_service(supervision::ShutdownHandle* shutdown) {
  LOG_INFO("vayl-updater starting").with("version", product::version).with("pid", ::getpid());
  if (!co_await wait_for_last_installation(shutdown)) co_return ExitReason::Shutdown;
  auto service = CO_TRY(co_await Service::start(shutdown));
  const ExitReason reason = co_await service.run();
  LOG_INFO("vayl-updater exiting")
      .with("version", product::version)
      .with("pid", ::getpid())
      .with("exit_reason", reason);
  co_return reason;
}

}  // namespace vayl_updater
