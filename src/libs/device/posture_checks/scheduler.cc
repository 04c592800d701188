/*
 * Measures rules on their schedules, keeps the latest result of each and sends every batch of
 * results through a channel. Rules with the same schedule are measured together by one task; those
 * without a schedule are repeated only until each has a result. A full run can also be requested,
 * and requests take turns. The tasks and the scheduler share a state whose list of rules is
 * guarded by a mutex, which is released while measurements are under way.
 */
#include "posture_checks/scheduler.h"

#include <algorithm>
#include <mutex>
#include <set>

#include "async/semaphore.h"
#include "async/task_set.h"
#include "async/time.h"
#include "backoff/backoff.h"
#include "events/log.h"
#include "events/span.h"

namespace posture_checks {

using namespace device_posture;

namespace {

constexpr const char* target = "device_posture::scheduler";
constexpr std::chrono::seconds full_run_counts_for{10};
constexpr backoff::Exponential between_attempts{
    .min_delay = std::chrono::minutes(1), .max_delay = std::chrono::minutes(15), .jitter = true};

// The last result survives an update that keeps the rule, and also a later pass that yields
// nothing.
struct Entry {
  PostureCheck check;
  std::optional<PostureResult> last = {};
};

std::string key_text(const std::optional<Schedule>& key) {
  return key ? "Some(" + key->to_debug() + ")" : "None";
}

template <class Tasks>
std::vector<std::string> keys_of(const Tasks& tasks) {
  std::vector<std::string> keys;
  for (const auto& [key, task] : tasks) keys.push_back(key_text(key));
  return keys;
}

// A check without a measurement gives an empty map, so its ID is missing from the batch. The time
// is taken after the measurement, not before.
async::Task<PostureResults> run_check(PostureCheck check, Scheduler::Evaluate evaluate) {
  auto measurement = co_await evaluate(check);
  PostureResults result;
  if (measurement) result[check.id] = {async::wall_now(), *std::move(measurement)};
  co_return result;
}

async::Task<PostureResults> run_checks(Scheduler::Checks checks, Scheduler::Evaluate evaluate) {
  SPAN_INFO_TO(target, span, "run_checks");
  async::TaskSet<PostureResults> running;
  // All checks of a pass run at the same time. One that fails is logged below and does not affect
  // the others.
  for (auto& check : checks) running.spawn("posture check", run_check(std::move(check), evaluate));
  PostureResults results;
  while (!running.empty()) {
    auto ended = co_await running.next();
    if (!ended.outcome) {
      LOG_WARN_TO(target, "Error running posture check: {}", ended.outcome.error());
      continue;
    }
    // Checks end in any order, but the results are stored by ID.
    for (auto& [id, result] : *ended.outcome) results[id] = std::move(result);
  }
  LOG_INFO_TO(target, "").with("return", to_json_string(results));
  co_return results;
}

}  // namespace

// What the scheduler and its tasks share.
struct Scheduler::Shared {
  // All rules, or those of one schedule. A rule may also have none, which is a key too.
  struct Selection {
    bool is_all;
    Key key;
    bool is_of_unmeasured = false;

    static Selection all() { return {true, {}}; }
    static Selection of(Key key) { return {false, std::move(key)}; }
    static Selection unmeasured_of(Key key) { return {false, std::move(key), true}; }
    bool has(const Entry& entry) const {
      // A rule without a schedule matches an empty key. With the last flag set, rules that already
      // have a result are left out.
      return is_all || (entry.check.schedule == key && !(is_of_unmeasured && entry.last));
    }
  };

  // Returns copies, so that callers can measure or display them without holding the lock.
  std::vector<Entry> copy(const Selection& selection = Selection::all()) const {
    std::lock_guard lock(mutex);
    std::vector<Entry> selected;
    for (const Entry& entry : entries)
      if (selection.has(entry)) selected.push_back(entry);
    return selected;
  }

  std::set<Key> keys() const {
    std::set<Key> all;
    for (const Entry& entry : copy()) all.insert(entry.check.schedule);
    return all;
  }

  // Tells how many rules are new.
  std::size_t replace(Checks checks) {
    std::erase_if(checks, [](const PostureCheck& check) { return !check.should_run(); });
    std::lock_guard lock(mutex);
    // An entry stays, with its result, only if an equal rule is in the new list. A changed rule is
    // thus removed here and added again without a result.
    std::erase_if(entries,
                  [&](const Entry& entry) { return std::ranges::count(checks, entry.check) == 0; });
    // What is left in the list is new. With the entries A and B and the new list B and C, B is
    // kept, C is added and the result is 1.
    for (const Entry& kept : entries) std::erase(checks, kept.check);
    for (auto& check : checks) entries.push_back({std::move(check)});
    // The elements have been moved from, but the list keeps its size, which still tells how many
    // rules were added.
    if (!checks.empty()) {
      ++additions;
      // Ends the pause after a full run at once, so that the next request measures the new rules.
      full_run_counts_until = async::Instant::min();
    }
    std::ranges::stable_sort(entries, {}, [](const Entry& entry) { return entry.check.schedule; });
    return checks.size();
  }

  void merge(const Selection& selection, const PostureResults& results) {
    std::lock_guard lock(mutex);
    for (Entry& entry : entries) {
      // The selection is applied again because the list may have changed during the pass. The
      // result of a rule removed meanwhile finds no entry here.
      if (!selection.has(entry)) continue;
      if (auto result = results.find(entry.check.id); result != results.end()) {
        entry.last = result->second;
      } else {
        LOG_WARN_TO(target, "Check didn't run: {}", entry.check);
      }
    }
  }

  // The number of rules that were added since the last full run; empty while that run is recent
  // enough. Rules that are added during a run need another.
  std::optional<int> additions_to_measure() const {
    std::lock_guard lock(mutex);
    return async::now() < full_run_counts_until ? std::nullopt : std::optional(additions);
  }
  void note_full_run(int measured_additions) {
    std::lock_guard lock(mutex);
    // If 3 additions were counted at the start of the run and there are 4 now, the run missed a
    // rule and must not hold back the next one.
    if (measured_additions == additions) full_run_counts_until = async::after(full_run_counts_for);
  }

  async::Task<> run_pass(Selection selection) {
    Checks checks;
    for (Entry& entry : copy(selection)) checks.push_back(std::move(entry.check));
    auto results = co_await run_checks(std::move(checks), evaluate);
    // Stored before sending, so that whoever receives the batch also finds the results in the
    // scheduler. If the channel is closed, the stored results remain.
    merge(selection, results);
    std::vector<uuid::Uuid> ids;
    for (const auto& [id, result] : results) ids.push_back(id);
    LOG_DEBUG_TO(target, "Scheduling posture checks to be published to API")
        .with("update", ids)
        .with("update_channel_closed", sender.is_closed());
    if (!sender.send(std::move(results))) {
      LOG_WARN_TO(target, "Couldn't send update from device posture scheduler: channel closed");
    }
  }

  Evaluate evaluate;
  async::UnboundedSender<PostureResults> sender;
  async::Semaphore full_runs{1};  // any user can ask for one
  mutable std::mutex mutex = {};
  // The mutex guards these.
  std::vector<Entry> entries = {};  // sorted by schedule
  int additions = 0;
  async::Instant full_run_counts_until = async::Instant::min();
};

Scheduler::Scheduler(Checks checks, Evaluate evaluate)
    : batches_(async::unbounded_channel<PostureResults>()),
      shared_(new Shared{std::move(evaluate), batches_.sender}) {
  LOG_DEBUG_TO(target, "Starting posture check scheduler").with("checks", checks);
  // The rules must be stored before tasks are created, since the schedules are read from them.
  shared_->replace(std::move(checks));
  LOG_DEBUG_TO(target, "Spawning posture check tasks").with("abort_handles", keys_of(tasks_));
  for (const Key& key : shared_->keys()) spawn_task(key);
}

void Scheduler::update(Checks checks) {
  if (auto added = shared_->replace(std::move(checks))) {
    LOG_DEBUG_TO(target, "Adding/modifying {} posture checks", added);
  }
  auto keys = shared_->keys();
  // A task that remains needs no notice of the change: it copies the rules anew for each pass.
  std::erase_if(tasks_, [&](const auto& task) { return !keys.contains(task.first); });
  for (const Key& key : keys) {
    // Rules without a schedule get no new task here. A full run measures them, as does a task for
    // such rules that is still trying.
    if (key && !tasks_.contains(key)) spawn_task(key);
  }
  LOG_DEBUG_TO(target, "Posture checks state after update").with("abort_handlers", keys_of(tasks_));
}

void Scheduler::restart() {
  LOG_DEBUG_TO(target, "Posture check scheduler restarting").with("abort_handler", keys_of(tasks_));
  // Old tasks must go first, because emplace would leave the one under an existing key in place.
  // Each new task begins with a pass at once.
  tasks_.clear();
  LOG_DEBUG_TO(target, "Spawning posture check tasks").with("abort_handles", keys_of(tasks_));
  for (const Key& key : shared_->keys()) spawn_task(key);
}

void Scheduler::spawn_task(Key key) {
  tasks_.emplace(key, async::spawn("posture cluster", drive_cluster(key, shared_)));
}

async::Task<> Scheduler::drive_cluster(Key key, std::shared_ptr<Shared> shared) {
  SPAN_INFO_TO(target, span, "drive_cluster").with("duration", key_text(key));
  co_await shared->run_pass(Shared::Selection::of(key));
  while (key) {
    // A schedule can be longer than a Duration counts.
    auto interval = std::min<std::chrono::seconds>(key->interval, std::chrono::years(100));
    // The pause starts when a pass has ended, so the time between two starts is longer than the
    // interval. The random part of up to two seconds spreads out schedules that would coincide.
    co_await async::sleep(interval + backoff::random_between({}, std::chrono::seconds(2)));
    co_await shared->run_pass(Shared::Selection::of(key));
  }
  const auto rest = Shared::Selection::unmeasured_of(key);
  // The remaining rules are looked up before each pause, and the task ends when none lacks a
  // result. Each pass covers only those, so rules that were measured are not repeated.
  for (backoff::Delays pauses(between_attempts); !shared->copy(rest).empty();) {
    co_await async::sleep(pauses.next().value());
    co_await shared->run_pass(rest);
  }
  LOG_DEBUG_TO(target, "Run-once posture checks ran to completion");
}

// The task gets its own pointer to the shared state, so it does not depend on the scheduler's
// lifetime.
async::Task<> Scheduler::run_all() const { return run_once(shared_); }

async::Task<> Scheduler::run_once(std::shared_ptr<Shared> shared) {
  // Held until the task ends. A second caller waits here and then usually finds that the run just
  // finished still counts, so it returns without measuring.
  const auto turn = co_await shared->full_runs.acquire();
  if (shared->keys().empty()) {
    LOG_DEBUG_TO(target, "No posture checks configured");
    co_return;
  }
  // Must be read before the pass, so that rules added while it runs show up as a difference
  // afterwards.
  const auto additions = shared->additions_to_measure();
  if (!additions) co_return;
  co_await shared->run_pass(Shared::Selection::all());
  shared->note_full_run(*additions);
}

std::vector<ReportablePostureResult> Scheduler::get_reportable_posture_results() const {
  std::vector<ReportablePostureResult> report;
  // Rules that have not been measured are included, with an empty result.
  for (const auto& [check, last] : shared_->copy()) {
    report.push_back(ReportablePostureResult::from(check, last));
  }
  return report;
}

std::vector<DisplayRows> Scheduler::get_flattened() const {
  std::vector<DisplayRows> description;
  for (const auto& [check, last] : shared_->copy()) description.push_back(display_ux(check, last));
  return description;
}

}  // namespace posture_checks
