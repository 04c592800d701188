/*
 * Keeps the running test tasks in step with the registration. A new registration state leads to
 * launch_tasks(), which compares its tests and session with those in use and, on a difference,
 * stops all tasks and starts them anew. A failed task takes the same way, but calls stop_tasks()
 * first so that the comparison finds a difference.
 */
#include "actor_dex_tests/task_manager.h"

#include <algorithm>
#include <set>

#include "events/log.h"
#include "registration/registration.h"

namespace actor_dex_tests {

using api_dex::RedactedDexTestResults;
using api_session::GuildSessionContext;
using api_session::MaybeSessionContext;

// Tests with different intervals begin so far apart.
constexpr std::chrono::seconds pause_between_groups{5};

void DexTestsTaskManager::set_registration_state(registration::RegistrationState state) {
  registration_state_ = std::move(state);
  launch_tasks();
}

void DexTestsTaskManager::launch_tasks() {
  auto session = GuildSessionContext::try_from(MaybeSessionContext::from(registration_state_));
  if (!session) {
    stop_tasks();
    LOG_WARN_TO("dex", "Failed to launch DEX tests.")
        .with("err", "Cannot launch DEX tasks for non-guild registration.");
    return;
  }
  const auto registration = registration_state_.get_registration();
  const std::vector<dex::DexTestDefinition> list =
      registration->config.dex_tests.value_or(std::vector<dex::DexTestDefinition>());
  std::unordered_set<dex::DexTestDefinition> tests(list.begin(), list.end());
  // While nothing runs, session_ is empty and equals no session, so the first launch gets past
  // this even with an empty list.
  if (tests == tests_ && *session == session_) return;

  LOG_INFO_TO("dex", "Launching DEX tasks").with("task_list", list);
  stop_tasks();
  tests_ = std::move(tests);
  session_ = *std::move(session);
  // Sorted, so that an interval's place gives its group: with intervals of 30, 60 and 300 the
  // offsets are 0, 5 and 10 seconds. Disabled tests count for the places too.
  std::set<std::uint64_t> intervals;
  for (const auto& test : list) {
    latest_results_.push_back(RedactedDexTestResults::of(test, std::nullopt, std::nullopt));
    intervals.insert(test.interval);
  }
  // Goes over the member and not over the list, because the address of each element is the key of
  // its task and has to stay valid while that runs.
  for (const auto& test : tests_) {
    if (!test.enabled || std::holds_alternative<dex::UnknownTest>(test.data)) continue;
    const auto group = std::distance(intervals.begin(), intervals.find(test.interval));
    DexTaskArguments arguments{.definition = test,
                               .offset = group * pause_between_groups,
                               .reg_tunnel_type = registration->config.tunnel_key_data.tunnel_type,
                               .session = *session_};
    LOG_INFO_TO("dex", "Spawning DEX task").with("dex_task_args", arguments);
    tasks_.spawn(&test, "dex test", dex_event_loop(std::move(arguments), handle_));
  }
}

void DexTestsTaskManager::stop_tasks() {
  // The tasks go first, as their keys point into tests_, which is cleared next.
  tasks_ = {};
  tests_.clear();
  session_.reset();
  latest_results_.clear();
}

void DexTestsTaskManager::on_task_failed(Tasks::Ended failed) {
  // The key has to be read before stop_tasks() destroys the definition it points to.
  LOG_WARN_TO("dex", "A task in the network diagnostics collection failed.")
      .with("err", failed.outcome.error())
      .with("def", *failed.key);
  stop_tasks();
  launch_tasks();
}

void DexTestsTaskManager::set_latest_result(const api_dex::DexTest& result) {
  auto entry = std::ranges::find(latest_results_, result.test_id,
                                 [](const auto& known) { return known.definition.test_id; });
  // A result whose test is no longer listed is dropped.
  if (entry == latest_results_.end()) return;
  entry->set_result(result.data);
  entry->last_run = async::wall_now();
}

}  // namespace actor_dex_tests
