/*
 * Queues the ids of ended tasks, oldest first, for a waiter.
 */
#include "async/task_set.h"

namespace async::detail {

void EndedTasks::on_task_ended(std::uint64_t task_id) {
  std::lock_guard lock(mutex_);
  ids_.push_back(task_id);
  waiting_.wake_all();
}

std::optional<std::uint64_t> EndedTasks::pop() {
  std::lock_guard lock(mutex_);
  if (ids_.empty()) return std::nullopt;
  auto id = ids_.front();
  ids_.pop_front();
  return id;
}

bool EndedTasks::wait(Waiter& waiter, Context& context) {
  std::lock_guard lock(mutex_);
  // Checked again under the lock: a task that ended since pop() would otherwise wake nobody.
  if (ids_.empty()) waiting_.add(waiter, context);
  return ids_.empty();
}

}  // namespace async::detail
