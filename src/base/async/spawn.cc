/*
 * Starts tasks that return nothing.
 */
#include "async/spawn.h"

namespace async::detail {

TaskHandle<> spawn_on(Executor& executor, std::string name, Task<> task,
                      std::shared_ptr<TaskListener> listener) {
  // Without the explicit void argument this non-template would be chosen and call itself.
  return spawn_on<void>(executor, std::move(name), std::move(task), std::move(listener));
}

}  // namespace async::detail
