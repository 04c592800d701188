#pragma once

#include <string>

#include "async/task_set.h"
#include "connection_errors/errors.h"

namespace connection_config {

// The tasks of one component of a connection. They are meant to run until they are stopped: each
// ends only with the error that ends the connection. For the task that owns the component. Dropping
// it aborts them.
class ComponentTasks {
 public:
  using VaylRuntimeError = connection_errors::VaylRuntimeError;

  void spawn(std::string name, async::Task<VaylRuntimeError> task);
  bool empty() const { return tasks_.empty(); }

  // Waits for the next task to end and returns its error. Returns EmptyTaskMap immediately if there
  // is no task. Throws if the task threw. Can be dropped.
  async::Task<VaylRuntimeError> get_next_error();
  // Never waits: fails if a task has ended already.
  async::Task<connection_errors::StartupResult<>> try_get_error();

  // Aborts all, waits for them and logs how each has ended.
  async::Task<> logging_shutdown(std::string map_descriptor);

 private:
  async::TaskSet<VaylRuntimeError> tasks_;
};

}  // namespace connection_config
