// The states of a task, by the bits of `state_`. Whoever sets `claimed` owns the coroutines.
//
//   state    bits             event                         leads to
//   waiting  none             wake()                        queued; the task is posted
//                             abort() on its executor       claimed; destroyed at once: ended
//                             abort() elsewhere             queued, with `aborted`
//                             describe()                    claimed while it is looked at
//   queued   woken            run()                         claimed; polled unless `aborted`
//                             abort(), describe()           as when waiting; the post finds
//                             nothing,
//                                                           or is made again
//   claimed  claimed          wake()                        woken again
//                             it waits                      waiting
//                             it returns                    ended
//                             it waits, with `aborted`      ended; queued if this thread may not
//                                                           destroy it
//   woken    claimed, woken   it waits                      queued; the task is posted
//   again                     else                          as when claimed
//   ended    claimed, ended   none moves it
//
// `aborted` and `forgotten` are set in any state and never cleared. The result is destroyed by the
// later of the two that set `forgotten` and `ended`.

#include "async/task_core.h"

#include <utility>

#include "async/chain.h"

namespace async::detail {

namespace {

std::atomic<std::uint64_t> next_task_id = 1;
thread_local TaskCore* innermost_task = nullptr;
thread_local Executor* executor_between_tasks = nullptr;

}  // namespace

// While this thread runs or destroys a task's coroutines. These may drop handles, and thereby
// destroy the coroutines of other tasks.
class TaskCore::OnThisThread {
 public:
  explicit OnThisThread(TaskCore& task) : task_(task) {
    task.outer_ = std::exchange(innermost_task, &task);
  }
  OnThisThread(const OnThisThread&) = delete;
  ~OnThisThread() { innermost_task = task_.outer_; }

 private:
  TaskCore& task_;
};

Executor* current_executor() {
  return innermost_task ? &innermost_task->executor() : executor_between_tasks;
}

void set_executor_between_tasks(Executor* executor) { executor_between_tasks = executor; }

bool TaskCore::is_on_this_thread() const noexcept {
  auto* task = innermost_task;
  while (task && task != this) task = task->outer_;
  return task != nullptr;
}

TaskCore::TaskCore(std::string name, Executor& executor)
    : id_(next_task_id.fetch_add(1, std::memory_order_relaxed)),
      name_(std::move(name)),
      executor_(executor),
      registry_(executor.registry) {}

TaskCore::~TaskCore() = default;

void TaskCore::start() {
  acquire();  // until it has ended
  registry_->add(*this);
  wake();
}

void TaskCore::wake() noexcept {
  auto before = state_.fetch_or(woken_bit, std::memory_order_acq_rel);
  if (!(before & (woken_bit | claimed_bit | ended_bit))) executor_.post(TaskRef(this));
}

// Fails when somebody else holds the claim, the task has ended, or a required bit is not set.
bool TaskCore::claim(std::uint32_t required) noexcept {
  auto state = state_.load(std::memory_order_acquire);
  do {
    if (state & (claimed_bit | ended_bit) || (state & required) != required) return false;
  } while (!state_.compare_exchange_weak(state, (state & ~required) | claimed_bit,
                                         std::memory_order_acq_rel, std::memory_order_acquire));
  return true;
}

void TaskCore::unclaim(bool returned) noexcept {
  auto state = state_.load(std::memory_order_acquire);
  while (!returned) {
    bool aborted = state & aborted_bit;
    if (aborted && executor_.is_here()) break;
    auto next = (state & ~claimed_bit) | (aborted ? woken_bit : 0);
    if (state_.compare_exchange_weak(state, next, std::memory_order_acq_rel,
                                     std::memory_order_acquire)) {
      if (next & woken_bit) executor_.post_again(TaskRef(this));
      if (aborted) state_.notify_all();
      return;
    }
  }

  {
    OnThisThread here(*this);
    finish(returned);
  }
  registry_->remove(*this);
  {
    std::lock_guard lock(mutex_);
    state = state_.fetch_or(ended_bit, std::memory_order_acq_rel);
    waiting_for_end_.wake_all();
  }
  if (state & forgotten_bit) drop_result();
  if (state & aborted_bit) state_.notify_all();
  if (auto told = std::move(listener)) told->on_task_ended(id_);
  release();
}

void TaskCore::run() noexcept {
  if (!claim(woken_bit)) return;
  bool returned = false;
  if (!(state_.load(std::memory_order_relaxed) & aborted_bit)) {
    OnThisThread here(*this);
    Context context(*this);
    returned = poll(context);
  }
  unclaim(returned);
}

void TaskCore::abort() noexcept {
  state_.fetch_or(aborted_bit, std::memory_order_acq_rel);
  if (!executor_.is_here()) {
    wake();
  } else if (claim(0)) {
    unclaim(false);
  }
}

void TaskCore::abort_and_wait() noexcept {
  if (ended()) return;
  abort();
  if (is_on_this_thread()) return;
  for (auto state = state_.load(std::memory_order_acquire); !(state & ended_bit);
       state = state_.load(std::memory_order_acquire)) {
    if (!(state & claimed_bit) && executor_.is_here()) {
      abort();  // a dump on another thread was in the way
    } else {
      state_.wait(state, std::memory_order_acquire);
    }
  }
}

void TaskCore::forget_result() noexcept {
  if (state_.fetch_or(forgotten_bit, std::memory_order_acq_rel) & ended_bit) drop_result();
}

void TaskCore::drop_result() noexcept {
  OnThisThread here(*this);
  destroy_result();
}

bool TaskCore::wait_for_end(Waiter& waiter, Context& context) noexcept {
  if (ended()) return true;
  if (waiter.waiting()) return false;
  std::lock_guard lock(mutex_);
  if (ended()) return true;
  waiting_for_end_.add(waiter, context);
  return false;
}

std::string TaskCore::describe() {
  std::string text = "task " + std::to_string(id_) + " \"" + name_ + "\"";
  if (claim(0)) {
    text += ": waiting\n";
    chain().describe(text, 1);
    unclaim(false);
    return text;
  }
  return ended() ? "" : text + ": running\n";
}

void TaskRegistry::add(TaskCore& task) {
  std::lock_guard lock(mutex_);
  task.previous_ = last_;
  (last_ ? last_->next_ : first_) = &task;
  last_ = &task;
}

void TaskRegistry::remove(TaskCore& task) {
  std::lock_guard lock(mutex_);
  (task.previous_ ? task.previous_->next_ : first_) = task.next_;
  (task.next_ ? task.next_->previous_ : last_) = task.previous_;
}

std::vector<TaskRef> TaskRegistry::all() {
  std::lock_guard lock(mutex_);
  std::vector<TaskRef> tasks;
  for (auto* task = first_; task; task = task->next_) tasks.emplace_back(task);
  return tasks;
}

// Tasks that end may start others on their way; those are aborted as well.
void TaskRegistry::abort_all() {
  for (auto tasks = all(); !tasks.empty(); tasks = all()) {
    for (const auto& task : tasks) task.get()->abort_and_wait();
  }
}

std::string TaskRegistry::describe() {
  std::string text;
  for (const auto& task : all()) text += task.get()->describe();
  return text;
}

}  // namespace async::detail
