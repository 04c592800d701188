/*
 * Keeps the named tasks of a component in one set and turns the end of any of them into an error
 * for the owner. get_next_error takes an ended task out of the set, try_get_error polls it once
 * without waiting, and logging_shutdown aborts what is left and drains the set.
 */
#include "connection_config/component_tasks.h"

#include <stdexcept>

#include "async/join.h"
#include "events/log.h"
#include "events/span.h"

namespace connection_config {

using connection_errors::VaylRuntimeError;

void ComponentTasks::spawn(std::string name, async::Task<VaylRuntimeError> task) {
  tasks_.spawn(std::move(name), std::move(task));
}

async::Task<VaylRuntimeError> ComponentTasks::get_next_error() {
  if (tasks_.empty()) co_return VaylRuntimeError{VaylRuntimeError::EmptyTaskMap};
  auto ended = co_await tasks_.next();
  // No value here means that the task threw or was aborted, so there is no runtime error to hand
  // on.
  if (!ended.outcome) {
    throw std::runtime_error("connection task panic: " + ended.name + ": " +
                             ended.outcome.error().to_text());
  }
  LOG_WARN("Connection task experienced error")
      .with("task_name", ended.name)
      .with("error", *ended.outcome);
  co_return std::move(*ended.outcome);
}

async::Task<connection_errors::StartupResult<>> ComponentTasks::try_get_error() {
  // A task that has ended is taken out by this poll, so its error is not returned a second time.
  // An empty set answers at once with EmptyTaskMap.
  auto ended = co_await async::poll_once(get_next_error());
  if (auto error = ended ? ended->into_startup_error() : std::nullopt)
    co_return std::unexpected(std::move(*error));
  co_return {};
}

async::Task<> ComponentTasks::logging_shutdown(std::string map_descriptor) {
  SPAN_DEBUG(span, "logging_shutdown").with("map_descriptor", map_descriptor);
  LOG_DEBUG("Shutting down tasks").with("num_tasks", tasks_.size());
  tasks_.abort_all();
  // A task that had ended before the abort still yields its own error or panic here; the others
  // come back as aborted.
  while (!tasks_.empty()) {
    auto ended = co_await tasks_.next();
    if (ended.outcome) {
      LOG_WARN("Cancelled {} task experienced error", map_descriptor)
          .with("task_name", ended.name)
          .with("err", *ended.outcome);
    } else if (ended.outcome.error().aborted) {
      LOG_DEBUG("Task completed successfully").with("task_name", ended.name);
    } else {
      LOG_WARN("Cancelled {} task experienced panic", map_descriptor)
          .with("task_name", ended.name)
          .with("msg", ended.outcome.error().text);
    }
  }
}

}  // namespace connection_config
