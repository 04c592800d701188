// The updater's job, which the system runs only while there is something to install.

#pragma once

#include <functional>

#include "async/task.h"
#include "error/error.h"

namespace actor_managed_deployment {

struct UpdaterJob {
  // Loads the job and starts the updater. The system then starts it again whenever it ends.
  std::function<async::Task<error::Result<>>()> activate;
  // The same, if the updater does not run. One that does may be installing, and goes on.
  std::function<async::Task<error::Result<>>()> resume;
  // Ends the updater and unloads the job, if it is loaded.
  std::function<async::Task<error::Result<>>()> deactivate;
};

UpdaterJob updater_job();

}  // namespace actor_managed_deployment
