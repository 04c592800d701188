#pragma once

#include <memory>
#include <optional>
#include <unordered_set>
#include <vector>

#include "actor_dex_tests/dex_event_loop.h"
#include "async/select.h"
#include "async/task_set.h"
#include "registration/registration_state.h"

namespace actor_dex_tests {

// Runs the tests of the organisation, a task for each, and keeps their latest results for clients.
class DexTestsTaskManager {
 public:
  explicit DexTestsTaskManager(DexHandle handle) : handle_(std::move(handle)) {}

  // Starts all tests anew when any of them, or the session, has changed. Devices of consumers have
  // none.
  void set_registration_state(registration::RegistrationState state);

  void set_latest_result(const api_dex::DexTest& result);
  // In the order of the registration; those that have not run yet included.
  const std::vector<api_dex::RedactedDexTestResults>& latest_results() const {
    return latest_results_;
  }

  // The arm of a select that starts all tests anew after one of their tasks has failed.
  auto next() {
    return async::on(tasks_.next(),
                     [this](Tasks::Ended failed) { on_task_failed(std::move(failed)); });
  }

 private:
  // By the test's definition in `tests_`, and not by its id, which two definitions can share.
  using Tasks = async::TaskMap<const dex::DexTestDefinition*>;

  void launch_tasks();
  void stop_tasks();
  void on_task_failed(Tasks::Ended failed);

  registration::RegistrationState registration_state_;
  DexHandle handle_;
  std::optional<api_session::GuildSessionContext> session_;  // of the running tests
  std::unordered_set<dex::DexTestDefinition> tests_;         // with those that are disabled
  std::vector<api_dex::RedactedDexTestResults> latest_results_;
  Tasks tasks_;
};

}  // namespace actor_dex_tests
