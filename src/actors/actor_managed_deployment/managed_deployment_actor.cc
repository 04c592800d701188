/*
 * Carries one deployment at a time from the policy to the updater and back. A single run loop
 * waits for messages, for touches of the updater's status file and for four timers, and deals with
 * what comes up before it waits again. An evaluation compares the policy with the running version
 * and ends in a new request, a cancellation or nothing. The statuses read from the database then
 * move phase_ on, through the freeze that precedes an installation to the clean-up after the last
 * status. The installer may replace the daemon halfway, so restore() first picks up or clears the
 * request that it finds.
 */
#include "actor_managed_deployment/managed_deployment_actor.h"

#include "actor_managed_deployment/statistics.h"
#include "api_client/messages.h"
#include "async/select.h"
#include "backoff/backoff.h"
#include "bus/send.h"
#include "events/log.h"
#include "fs/atomic_write.h"
#include "fs/file.h"
#include "fs/file_watcher.h"
#include "fs/remove.h"
#include "paths/paths.h"
#include "product/version.h"
#include "record/describe.h"
#include "semver/version.h"
#include "settings/global_configuration.h"
#include "text/enum_table.h"
#include "text/quote.h"
#include "timing/date_time.h"
#include "vayl_stats/messages.h"

namespace actor_managed_deployment {

using namespace std::chrono_literals;
using namespace vayl_db::updater;
using async::on;
using async::Task;
using machine::PackageUpdateState;
using vayl_db::Database;
using enum DeploymentPhase::Kind;

namespace {

// Other settings may follow, and a Mac that has just started or woken has better things to do.
constexpr auto delay_after_start = 300s;
// If that was too long for the daemons before. There is a network by then, if there is one at all.
constexpr auto delay_after_crashes = 30s;
// Counted from the latest relevant change, so that a burst of edits leads to one evaluation.
constexpr auto delay_after_change = 120s;
// Settings that keep changing postpone an evaluation by this time at most.
constexpr auto longest_postponement = 600s;
// Limits the silence of the updater once the daemon is frozen, again after a first overrun, and
// while it should confirm the cancellation of an installation that could not be ordered.
constexpr auto package_update_timeout = 600s;
// More than the updater needs for all its attempts to download, and for its wait for the daemon.
constexpr auto download_timeout = 1h;
// After a version could not be downloaded or installed. Grows with each further installation that
// fails.
constexpr backoff::Exponential between_installations{.min_delay = 30min, .max_delay = 24h};
constexpr auto database_retry_delay = 300s;
constexpr auto status_retry_delay = 10s;
// The API client gets this long to finish its requests. The question itself waits five seconds
// more, so that an answer given at the end of the grace still arrives.
constexpr auto requests_grace = 30s;

// The file has one byte for each start of a daemon since the last evaluation.
std::string starts_path() { return paths::updater_data_dir() + "/.starts-since-evaluation"; }

// Returns whether several daemons in a row have ended before an evaluation was due. One that
// crashes every few minutes would otherwise never get the version that mends it.
bool note_start() {
  // The first three starts each add a byte and return false. The fourth finds three bytes and
  // returns true without adding another, and so do the next ones until on_evaluation_due removes
  // the file. A file that is missing or cannot be read counts as no starts, and a failed write
  // merely loses one of them.
  constexpr std::size_t most_starts = 3;
  const std::string starts = fs::read_to_string_nofollow(starts_path()).value_or("");
  if (starts.size() >= most_starts) return true;
  std::ignore = fs::atomic_write_with(starts_path(), starts + ".");
  return false;
}

// The timers use async::now(), while a reader of the log needs the time of day, so the delay is
// added to the wall clock. No decision rests on the result.
std::string utc_after(async::Duration delay) {
  return timing::DateTime(async::wall_now() + delay).to_text();
}

// Makes the updater read the request.
error::Result<> touch_request_sentinel() {
  // Call this after the row has been written, since the touch is what makes the updater look at
  // it.
  TRY(notify_request_change(), "failed to touch request sentinel");
  return {};
}

// How long a version that has failed to install must wait before it is tried again.
async::Duration remaining_pause(const FailedRequests& failed) {
  // A zero time means that no failure is on record. Otherwise the first pause is 30 minutes, and
  // the loop takes one step more for each failure after the first: a count of 4 goes through 30,
  // 60 and 120 to 240 minutes. Counts of 0 and 1 both give 30 minutes. What has passed since the
  // last failure is taken off, so the pause runs from the failure and not from this call.
  if (failed.last == 0) return {};
  backoff::Delays pauses(between_installations);
  async::Duration pause = *pauses.next();
  for (auto further = failed.count; further > 1; --further) pause = *pauses.next();
  const std::chrono::seconds passed(now() - failed.last);
  return passed < pause ? pause - passed : async::Duration();
}

// A failure is only logged. A row that stays behind is met again by request_download or by
// restore() in the next daemon.
Task<> clear_request_row(Database database) {
  auto cleared = co_await database.run(clear_request);
  if (!cleared) LOG_ERROR("Failed to clear request row").with("err", cleared.error());
}

}  // namespace

// The names are looked up by the value of the kind, so they must keep the order of the
// enumerators. Idle has neither version nor request and is written as its bare name.
std::string DeploymentPhase::to_text() const {
  constexpr text::EnumTable<Kind> names{{"Idle", "Downloading", "Downloaded", "Installing"}};
  std::string text(names[kind]);
  if (kind == Idle) return text;
  return text + " { target_version: " + text::quoted(target_version) +
         ", request_id: " + request_id.to_text() + " }";
}

// The current configuration is taken right away, so that the first evaluation has a policy even if
// no change is ever announced. Whoever asks about a package update gets the phase as the answer,
// which differs from the announced state for a while after an overrun: on_updater_overdue lifts
// the freeze but leaves the phase at Installing.
ManagedDeploymentActor::ManagedDeploymentActor(const settings::ConfigurationReceiver& configuration,
                                               UpdaterJob updater, ReceiptReader read_receipt)
    : Actor(bus::ActorName::ManagedDeployment),
      updater_(std::move(updater)),
      read_receipt_(std::move(read_receipt)),
      configuration_(configuration.value()) {
  LOG_DEBUG("Initializing managed-deployment actor");
  inbox.handle(this, &ManagedDeploymentActor::on_settings_changed);
  inbox.handle(this, &ManagedDeploymentActor::on_power_status_changed);
  inbox.handle(
      [this](registration::GetPackageUpdateInProgress) { return phase_.kind == Installing; });
}

Task<> ManagedDeploymentActor::run() {
  begin_evaluation_delay();
  LOG_INFO("Starting managed-deployment actor loop")
      .with("evaluate_at", utc_after(delay_after_start));
  // Before the status is read, so that none is missed which is written meanwhile.
  auto statuses = fs::FileWatcher::start(paths::updater_status_sentinel_path());
  // Without the watcher the actor would not hear how a deployment goes on, so it ends here rather
  // than begin one.
  if (!statuses) {
    LOG_ERROR("Failed to create status watcher, exiting actor loop").with("err", statuses.error());
    co_return;
  }
  // Both instants are set to the same time, which leaves schedule_evaluation no room. A change
  // after 1 s would ask for 121 s, but is cut to evaluate_by_ and so stays at 30 s.
  if (note_start()) {
    LOG_WARN("The last daemons have ended before they could look for another version");
    // The policy arrives meanwhile, and must not push that out.
    evaluate_at_ = evaluate_by_ = async::after(delay_after_crashes);
  }
  // The loop starts even if this fails. The phase is then still Idle, and request_download clears
  // a leftover row before it writes its own.
  if (auto restored = co_await restore(); !restored)
    LOG_WARN("Failed to restore managed-deployment state").with("err", restored.error());

  // An instant of `never` keeps its branch silent. The handler of each timer must reset or move
  // its instant, because one that stays in the past would fire again on every turn.
  while (inbox.is_open()) {
    co_await async::select_fair(
        inbox.next(), on(statuses->next_event(), [this] { return on_status_sentinel(); }),
        on(async::sleep_until(evaluate_at_), [this] { return on_evaluation_due(); }),
        on(async::sleep_until(retry_at_), [this] { on_retry_due(); }),
        on(async::sleep_until(reread_status_at_), [this] { return on_status_sentinel(); }),
        on(async::sleep_until(updater_deadline_), [this] { return on_updater_overdue(); }));
  }
}

void ManagedDeploymentActor::on_settings_changed(const settings_manager::SettingsChanged& update) {
  // The new configuration is kept even if nothing relevant has changed, as the next evaluation
  // reads configuration_ and not the message.
  const auto before = std::exchange(configuration_, update.configuration);
  // Any user can change other settings, as often as they like.
  if (before->version_config == configuration_->version_config &&
      before->allow_managed_deployments == configuration_->allow_managed_deployments)
    return;
  schedule_evaluation(delay_after_change);
}

void ManagedDeploymentActor::on_power_status_changed(
    const network_info::PowerStatusChanged& update) {
  is_asleep_ = update.status == machine::PowerStatus::Suspend;
  if (is_asleep_) {
    LOG_INFO("System going to sleep, blocking deployment initiation");
    return;
  }
  // A sleep that was called off has interrupted nothing, and may be called off each minute.
  if (update.status == machine::PowerStatus::SuspendCancelled && evaluate_at_ != async::never)
    return;
  // Reached after a real wake, and after a called-off sleep during which the evaluation fell due.
  // on_evaluation_due has dropped that one and left `never`, so nothing else would bring it back.
  begin_evaluation_delay();
  LOG_INFO("System woke up, resetting evaluation timer")
      .with("evaluate_at", utc_after(delay_after_start));
}

// ---- What the last daemon has left ----

Task<error::Result<>> ManagedDeploymentActor::restore() {
  // Each error returns before anything has been changed, so the row and the updater's job stay as
  // they were found.
  auto database = CO_TRY(co_await Database::open(), "failed to open DB during startup cleanup");
  auto request = CO_TRY(co_await database.run(read_request),
                        "failed to read update request during startup cleanup");
  if (request) {
    const uuid::Uuid id = request->request_id;
    auto status = CO_TRY(
        co_await database.run(latest_status, id),
        "failed to read latest status for request " + id.to_text() + " during startup cleanup");
    if (status) {
      co_await restore(database, *std::move(request), *std::move(status));
      co_return {};
    }
    // The updater has not written a single status for this request, so there is nothing to resume.
    // The evaluation after the start writes a new request if the policy still wants the version.
    LOG_WARN("Stale request with no status on startup, clearing")
        .with("request_id", id)
        .with("target_version", request->target_version);
    co_await clear_request_row(database);
  } else {
    LOG_DEBUG("No in-progress update request found on startup");
  }
  co_await deactivate_updater();
  co_return {};
}

// Decides by the last status. An ended update is finished as if the status had just arrived, a
// download is dropped, and an installation is continued if its lock file exists. What leaves the
// switch by a break loses its row and has the updater deactivated.
Task<> ManagedDeploymentActor::restore(Database database, UpdateRequestRow request,
                                       UpdateStatusRow latest) {
  const uuid::Uuid id = request.request_id;
  const std::string& target = request.target_version;
  const std::string status = to_debug(latest.status);
  switch (latest.status) {
    case UpdateStatus::Completed:
    case UpdateStatus::Error:
    case UpdateStatus::Cancelled:
      // The installer ends the daemon just before the updater writes its last status, so this is
      // how most updates end.
      LOG_INFO("Terminal status found on startup, clearing request")
          .with("request_id", id)
          .with("status", status);
      // clear_terminal_status looks up the history by the id in phase_, so the phase must be
      // filled even for this moment. After Error or Cancelled, on_status also asks for an
      // evaluation in 120 s, but the delay after the start is already longer and stands.
      phase_ = {Installing, target, id};  // the phase in which that status is expected
      co_return co_await on_status(std::move(latest));
    case UpdateStatus::Downloading:
    case UpdateStatus::Downloaded:
      LOG_ERROR_TO("sentry-message", "Unexpected update state during startup: {}", status);
      LOG_WARN("Unexpected update state during startup, cancelling")
          .with("request_id", id)
          .with("status", status)
          .with("target_version", target);
      // The row is changed before the touch, so that the updater finds the cancellation when it
      // looks. Neither failure stops the clean-up below.
      if (auto cancelled = co_await database.run(cancel_request, id); !cancelled)
        LOG_ERROR("Failed to cancel stale request").with("err", cancelled.error());
      if (auto touched = touch_request_sentinel(); !touched)
        LOG_ERROR("Failed to touch request sentinel after cancel").with("err", touched.error());
      break;
    case UpdateStatus::Installing:
    case UpdateStatus::Verifying:
      // The status alone cannot tell an installation that still runs from one that died halfway,
      // as both have left the same row. The lock file decides.
      if (installation_lock_exists()) {
        LOG_INFO(
            "Install in progress on startup (lock file exists), entering Installing phase and "
            "freezing registration updates")
            .with("request_id", id)
            .with("target_version", target)
            .with("status", status);
        phase_ = {Installing, target, id};
        // A power cut has ended the updater, and its job is dormant while a package is installed.
        co_await resume_updater();
        // This freezes the new daemon as the old one was, and starts the deadline of 600 s. An
        // updater that stays silent although it was resumed is therefore given up in the end.
        co_return co_await start_package_update();
      }
      LOG_ERROR_TO("sentry-message",
                   "Updater status is installing/verifying but lock file is missing on startup");
      LOG_ERROR("Install phase with no lock file on startup (crash recovery), clearing request")
          .with("request_id", id)
          .with("target_version", target)
          .with("status", status);
      break;
  }
  co_await clear_request_row(database);
  co_await deactivate_updater();
}

// ---- What the policy wants ----

void ManagedDeploymentActor::begin_evaluation_delay() {
  // Overwrites both instants, unlike schedule_evaluation, so a wake also opens a new window of 600
  // s.
  evaluate_at_ = async::after(delay_after_start);
  evaluate_by_ = async::after(longest_postponement);
}

// Changes push the evaluation out, and never pull it in.
void ManagedDeploymentActor::schedule_evaluation(async::Duration delay) {
  // The window of 600 s opens with the first request for an evaluation and is not extended by
  // later ones. Suppose the daemon starts at 0 s and the version changes every 100 s. The change
  // at 100 s asks for 220 s, and the 300 s of the start stand. The one at 200 s moves the
  // evaluation to 320 s, those at 300 s and 400 s to 420 s and 520 s, and the one at 500 s would
  // mean 620 s but is cut to 600 s.
  if (evaluate_at_ == async::never) evaluate_by_ = async::after(longest_postponement);
  const auto deadline = std::min(async::after(delay), evaluate_by_);
  if (evaluate_at_ != async::never && evaluate_at_ > deadline) return;
  evaluate_at_ = deadline;
  LOG_INFO("Rescheduling evaluation timer").with("evaluate_at", utc_after(deadline - async::now()));
}

// Kept apart from evaluate_at_, because a pause can last up to 24 hours. It must not be cut to the
// window of 600 s, nor hold up a change of the policy in the meantime. A later call replaces the
// time of an earlier one.
void ManagedDeploymentActor::try_again_after(async::Duration pause) {
  retry_at_ = async::after(pause);
  LOG_INFO("Trying again later").with("at", utc_after(pause));
}

void ManagedDeploymentActor::on_retry_due() {
  // A zero delay makes the evaluation due at once if none is pending. One that is already planned
  // for later stays as it is and does the work of this retry too.
  retry_at_ = async::never;
  schedule_evaluation({});
}

Task<> ManagedDeploymentActor::on_evaluation_due() {
  // Reset first, because the steps below may plan the next evaluation and that must not be
  // overwritten. During sleep it stays at `never` until on_power_status_changed begins a new
  // delay.
  evaluate_at_ = async::never;
  if (is_asleep_) {
    LOG_DEBUG("Evaluation timer fired while device is asleep, deferring");
    co_return;
  }
  LOG_INFO("Evaluation timer fired, evaluating settings");
  // This daemon has lived long enough to evaluate, so the count of starts begins again.
  std::ignore = fs::remove_file_nofollow(starts_path());
  co_await evaluate(configuration_);
}

// Holds its own share of the configuration, because `version` and `target` refer into it across
// every co_await. Whatever leaves nothing to install ends in cancel(), which does nothing unless a
// download is under way.
Task<> ManagedDeploymentActor::evaluate(settings::SharedConfiguration configuration) {
  if (phase_.kind == Installing) {
    LOG_DEBUG("Ignoring settings change during install phase").with("phase", phase_);
    // An installation is not interrupted. The policy is looked at again every 120 s until the
    // phase has changed.
    co_return schedule_evaluation(delay_after_change);
  }
  const bool is_managed = configuration->allow_managed_deployments;
  const auto& version = configuration->version_config;
  LOG_DEBUG("Evaluating version config")
      .with("managed", is_managed)
      .with("version_config", record::to_debug(version));
  if (!is_managed) co_return co_await cancel();
  LOG_DEBUG("Checking for version mismatch").with("version_config", record::to_debug(version));
  // Past this check the public key is present, and initiate and request_download dereference it
  // without another look.
  if (!version || !version->public_key) {
    LOG_DEBUG("No actionable version_config, cancelling any active deployment")
        .with("version_config", record::to_debug(version));
    co_return co_await cancel();
  }
  const std::string& target = version->target_client_version;
  if (co_await is_installed(target)) {
    LOG_INFO("Already at target version").with("target_version", target);
    co_return co_await cancel();
  }
  LOG_INFO("Version mismatch detected, initiating update")
      .with("running_version", product::version)
      .with("target_version", target);
  co_await initiate(*version);
}

// The installer may have been interrupted when it had replaced the daemon, but not yet the app.
Task<bool> ManagedDeploymentActor::is_installed(std::string version) const {
  // The running daemon must have the version, and so must the receipt if there is one. Versions
  // are compared by meaning, so a trailing ".0" makes no difference. Without a receipt the
  // daemon's own version decides.
  if (!semver::is_same_version(version, product::version)) co_return false;
  const auto receipt = co_await read_receipt_();
  if (!receipt || semver::is_same_version(*receipt, version)) co_return true;
  LOG_WARN("Only a part of the target version is installed")
      .with("target_version", version)
      .with("last_complete_version", *receipt);
  co_return false;
}

Task<> ManagedDeploymentActor::initiate(settings::VersionConfig version) {
  // If a deployment for the same version is under way, nothing happens. That includes one whose
  // cancellation is still unconfirmed: the version is then requested anew by the evaluation that
  // follows the Cancelled status.
  if (phase_.kind == Idle) {
    LOG_INFO("Initiating update")
        .with("target_version", version.target_client_version)
        .with("public_key", *version.public_key);
    co_await request_download(std::move(version));
  } else if (phase_.target_version != version.target_client_version) {
    // The updater must have confirmed that before the next one can be requested.
    LOG_INFO("Target version changed, cancelling current deployment")
        .with("old_target", phase_.target_version)
        .with("new_target", version.target_client_version)
        .with("phase", phase_);
    co_await cancel();
    // The phase is still the old one here. Later evaluations repeat the cancellation until the
    // updater's last status has made the phase Idle, and then the new version is requested.
    schedule_evaluation(delay_after_change);
  }
}

// Everything that may refuse comes before the phase is changed, so each early return leaves it
// Idle with a retry planned.
Task<> ManagedDeploymentActor::request_download(settings::VersionConfig version) {
  auto database = co_await Database::open();
  if (!database) {
    LOG_ERROR("Failed to open DB for download request").with("err", database.error());
    co_return try_again_after(database_retry_delay);
  }
  const std::string target = version.target_client_version;
  auto failed = co_await database->run(failed_requests, target);
  if (!failed) {
    LOG_ERROR("Failed to read earlier failures").with("err", failed.error());
    co_return try_again_after(database_retry_delay);
  }
  // The failures are those of this target, so a policy that moves to another version does not wait
  // for the pause of the old one.
  if (const auto pause = remaining_pause(*failed); pause > 0s) {
    LOG_WARN("This version could not be installed before")
        .with("target_version", target)
        .with("failures", failed->count);
    co_return try_again_after(pause);
  }
  auto existing = co_await database->run(read_request);
  if (!existing) {
    LOG_ERROR("Failed to read existing request").with("err", existing.error());
    co_return try_again_after(database_retry_delay);
  }
  if (*existing) {
    LOG_WARN("Found existing request when trying to create new one, clearing first")
        .with("request_id", (*existing)->request_id)
        .with("existing_target", (*existing)->target_version);
    co_await clear_request_row(*database);
  }
  // The updater is activated before the row exists. If that fails, no request is left behind that
  // nobody would answer, and if the row fails afterwards, the updater is deactivated again.
  if (auto activated = co_await updater_.activate(); !activated) {
    LOG_ERROR("Failed to activate updater service").with("err", activated.error());
    try_again_after(database_retry_delay);
    co_return co_await deactivate_updater();
  }

  const uuid::Uuid id = uuid::Uuid::random();
  LOG_INFO("Writing download request to updater DB")
      .with("request_id", id)
      .with("target_version", target);
  auto created = co_await database->run([id, version = std::move(version)](auto& db) {
    return create_request(db, id, version.target_client_version, std::string(product::version),
                          *version.public_key);
  });
  if (!created) {
    LOG_ERROR("Failed to create update request").with("err", created.error());
    try_again_after(database_retry_delay);
    co_return co_await deactivate_updater();
  }
  // Only a warning, since the request is already written. If the updater never notices it, the
  // deadline set below ends the attempt after an hour.
  if (auto touched = touch_request_sentinel(); !touched)
    LOG_WARN("Failed to touch request sentinel").with("err", touched.error());
  phase_ = {Downloading, target, id};
  updater_deadline_ = async::after(download_timeout);
  count_deployment("initiated", target);
  co_await bus::send(vayl_stats::UploadStatistics{});
}

// The phase stays until the updater has answered.
Task<> ManagedDeploymentActor::cancel() {
  // An installation cannot be called back, and Idle has nothing to cancel.
  if (phase_.kind != Downloading && phase_.kind != Downloaded) co_return;
  LOG_INFO("Cancelling deployment")
      .with("request_id", phase_.request_id)
      .with("target_version", phase_.target_version)
      .with("phase", phase_);
  auto database = co_await Database::open();
  if (!database) {
    LOG_ERROR("Failed to open DB for cancel").with("err", database.error());
    co_return try_again_after(database_retry_delay);
  }
  // The touch replaces the result of the query, so both failures share one path. On success
  // updater_deadline_ keeps running, which covers an updater that never confirms.
  auto cancelled = co_await database->run(cancel_request, phase_.request_id);
  if (cancelled) cancelled = touch_request_sentinel();
  if (cancelled) co_return;
  LOG_ERROR("Failed to cancel request in DB").with("err", cancelled.error());
  try_again_after(database_retry_delay);
}

// ---- What the updater says ----

Task<> ManagedDeploymentActor::on_status_sentinel() {
  // Runs for the file watcher and for the retry timer alike, so a touch makes a planned retry
  // needless. Just the latest row is read: if the updater writes two statuses quickly, the earlier
  // one may never be seen, and the phases must not depend on it.
  reread_status_at_ = async::never;
  if (phase_.kind == Idle) co_return;
  const uuid::Uuid id = phase_.request_id;
  std::optional<UpdateStatusRow> status;
  {
    // The inner block gives up this database handle before on_status opens its own.
    auto database = co_await Database::open();
    if (!database) {
      LOG_ERROR("Failed to open DB for status check").with("err", database.error());
      reread_status_at_ = async::after(status_retry_delay);
      co_return;
    }
    auto latest = co_await database->run(latest_status, id);
    if (!latest) {
      LOG_ERROR("Failed to read latest status").with("err", latest.error()).with("request_id", id);
      reread_status_at_ = async::after(status_retry_delay);
      co_return;
    }
    status = *std::move(latest);
  }
  if (!status) {
    LOG_DEBUG("No status row yet for current request").with("request_id", id);
    co_return;
  }
  const bool is_known = last_processed_status_ == status->id;
  LOG_DEBUG("{}", is_known ? "Duplicate sentinel event, skipping already-processed status row"
                           : "Processing updater status change")
      .with("request_id", id)
      .with("status_id", status->id)
      .with("status", to_debug(status->status))
      .with("target_version", status->target_version);
  if (is_known) co_return;
  // Marked before it is handled, so a second touch for the same row does not repeat a step such as
  // the advance to the installation.
  last_processed_status_ = status->id;
  co_await on_status(*std::move(status));
}

// Moves the phase on when the download is complete, and ends the deployment on Completed, Error or
// Cancelled. Other statuses are just logged. The last statuses are accepted in whatever phase, as
// an updater may fail or be cancelled at each point.
Task<> ManagedDeploymentActor::on_status(UpdateStatusRow status) {
  const uuid::Uuid id = status.request_id;
  const std::string target = status.target_version;
  switch (status.status) {
    case UpdateStatus::Downloading:
      if (phase_.kind == Downloading) {
        LOG_DEBUG("Updater is downloading").with("request_id", id);
      } else {
        LOG_ERROR_TO("sentry-message", "Downloading status received in non-downloading phase: {}",
                     phase_.to_text());
      }
      co_return;
    case UpdateStatus::Downloaded:
      if (phase_.kind == Downloading) {
        LOG_INFO("Download complete, advancing to install")
            .with("request_id", id)
            .with("target_version", target);
        phase_ = {Downloaded, target, id};
        co_await advance_to_install();
      } else {
        LOG_ERROR_TO("sentry-message", "Downloaded status received in non-downloading phase: {}",
                     phase_.to_text());
      }
      co_return;
    case UpdateStatus::Installing:
      if (phase_.kind == Installing) {
        LOG_INFO("Updater is running the installer").with("request_id", id);
      } else {
        LOG_ERROR_TO("sentry-message", "Installing status received in non-installing phase: {}",
                     phase_.to_text());
      }
      co_return;
    case UpdateStatus::Verifying:
      LOG_INFO("Updater is verifying the installed version").with("request_id", id);
      co_return;
    case UpdateStatus::Completed:
      LOG_INFO("Update completed successfully")
          .with("request_id", id)
          .with("target_version", target);
      co_await clear_terminal_status();
      co_return count_deployment("success", target);
    case UpdateStatus::Error: {
      const std::string reason(status.error ? record::text_of(*status.error) : "unknown");
      LOG_ERROR("Update failed")
          .with("request_id", id)
          .with("target_version", target)
          .with("error", reason)
          .with("error_detail", status.error_detail.value_or(""));
      co_await clear_terminal_status();
      // The evaluation comes after 120 s, but does not mean another attempt by then.
      // request_download finds the failure and plans the retry for the end of its pause.
      schedule_evaluation(delay_after_change);
      co_return count_deployment("failed", target, reason);
    }
    case UpdateStatus::Cancelled:
      LOG_INFO("Update cancelled by updater").with("request_id", id);
      co_await clear_terminal_status();
      schedule_evaluation(delay_after_change);  // the policy may want the same version again
      co_return count_deployment("cancelled", target);
  }
}

Task<> ManagedDeploymentActor::advance_to_install() {
  LOG_INFO("Advancing to install phase")
      .with("request_id", phase_.request_id)
      .with("target_version", phase_.target_version);
  // Opened before the freeze, so that a database that cannot be opened does not freeze the daemon.
  auto database = co_await Database::open();
  if (!database) {
    LOG_ERROR("Failed to open DB for advance_to_install").with("err", database.error());
    co_return;
  }
  // The freeze must be complete before the request is changed, because the updater may start the
  // installer as soon as it sees the new row, and the installer ends this daemon.
  co_await start_package_update();
  // The qualified name is needed, as the method of the same name hides the query.
  auto advanced = co_await database->run(vayl_db::updater::advance_to_install);
  if (!advanced) {
    LOG_ERROR("Failed to advance request to install").with("err", advanced.error());
  } else if (advanced = touch_request_sentinel(); !advanced) {
    LOG_ERROR("Failed to notify updater of install request").with("err", advanced.error());
  }
  // The freeze is lifted first, and that sets the deadline to `never`. So the deadline for the
  // confirmation has to be set afterwards.
  if (!advanced) {
    co_await end_package_update();
    updater_deadline_ = async::after(package_update_timeout);  // for the updater to confirm this
    try_again_after(database_retry_delay);
    co_return co_await cancel();
  }
  LOG_INFO("Install phase entered")
      .with("request_id", phase_.request_id)
      .with("target_version", phase_.target_version);
  // Set last on purpose: cancel() acts in the phase Downloaded but returns at once in Installing,
  // so the failure path above relies on the old phase.
  phase_.kind = Installing;
}

// Ends a deployment, however it went. Even if the database cannot be opened, the state in memory
// is reset, the freeze lifted and the updater deactivated. Callers that need the target version
// afterwards must have copied it.
Task<> ManagedDeploymentActor::clear_terminal_status() {
  if (auto database = co_await Database::open()) {
    // Read while phase_ still holds the request id, which is reset below.
    auto history = co_await database->run(status_history, phase_.request_id);
    if (history) record_durations(*history);
    co_await clear_request_row(*database);
  } else {
    LOG_ERROR("Failed to open DB when clearing terminal status").with("err", database.error());
  }
  phase_ = {};
  // The next installation gets its own second chance in on_updater_overdue.
  is_overdue_ = false;
  last_processed_status_.reset();
  co_await end_package_update();
  co_await deactivate_updater();
}

Task<> ManagedDeploymentActor::deactivate_updater() {
  if (auto deactivated = co_await updater_.deactivate(); !deactivated)
    LOG_ERROR("Failed to deactivate updater service").with("err", deactivated.error());
}

Task<> ManagedDeploymentActor::resume_updater() {
  if (auto resumed = co_await updater_.resume(); !resumed)
    LOG_ERROR("Failed to start the updater again").with("err", resumed.error());
}

// ---- The freeze of the daemon ----

Task<> ManagedDeploymentActor::start_package_update() {
  // Replaces the deadline of the download. It is set before the requests are drained, so up to 35
  // s of waiting count towards the 600 s.
  updater_deadline_ = async::after(package_update_timeout);
  co_await bus::send_update(
      registration::PackageUpdateStateChanged{PackageUpdateState::InProgress});
  auto cancelled =
      co_await bus::ask(api_client::CancelInFlightRequests{requests_grace}, requests_grace + 5s);
  // The installation goes on in all three cases. Requests that do not end in time are no reason to
  // keep the old version.
  if (!cancelled) {
    LOG_ERROR("Failed to drain in-flight API requests").with("err", cancelled.error());
  } else if (*cancelled == 0) {
    LOG_INFO("In-flight API requests completed naturally before deadline");
  } else {
    LOG_WARN("In-flight API requests did not finish within 30s").with("num_cancelled", *cancelled);
  }
}

Task<> ManagedDeploymentActor::end_package_update() {
  updater_deadline_ = async::never;
  co_await bus::send_update(registration::PackageUpdateStateChanged{PackageUpdateState::Idle});
}

// An updater that still installs will tell how that ends, and one that was lost meanwhile is
// started again to do so. After the second time nothing more is expected.
Task<> ManagedDeploymentActor::on_updater_overdue() {
  if (phase_.kind == Installing) {
    LOG_ERROR_TO("sentry-message", "Package update timed out");
    // The order of the two conditions matters. Without a lock file is_overdue_ is left alone and
    // the updater is given up at once. With one, the first overrun sets the flag and grants
    // another 600 s, and the second finds it set and falls through.
    if (installation_lock_exists() && !std::exchange(is_overdue_, true)) {
      co_await end_package_update();
      co_await resume_updater();
      // Must follow end_package_update, which clears the deadline. Otherwise an updater that stays
      // silent would be waited for without end.
      updater_deadline_ = async::after(package_update_timeout);
      co_return;
    }
  }
  LOG_ERROR("The updater is lost, giving up").with("phase", phase_);
  // Copied because clear_terminal_status empties phase_, and the statistics need the version after
  // that.
  const std::string target = phase_.target_version;
  co_await clear_terminal_status();
  schedule_evaluation(delay_after_change);
  count_deployment("failed", target, "updater_lost");
}

}  // namespace actor_managed_deployment
