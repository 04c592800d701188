// The record of one spawned task: who may run it, and what became of it. Internal to the runtime.

#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "async/future.h"

namespace async::detail {

class Chain;
class TaskRegistry;
class Timers;

// Where the tasks of one kind run: the thread pool, or one thread.
class Executor {
 public:
  virtual ~Executor() = default;
  virtual void post(TaskRef task) = 0;
  // For a task that was woken while it ran, as one that yields is: all else comes first.
  virtual void post_again(TaskRef task) { post(std::move(task)); }
  // Whether this thread may destroy what the executor's tasks own.
  virtual bool is_here() const = 0;

  std::shared_ptr<TaskRegistry> registry;
  Timers* timers = nullptr;
};

// Told when a task has ended, however it ended.
class TaskListener {
 public:
  virtual ~TaskListener() = default;
  virtual void on_task_ended(std::uint64_t task_id) = 0;
};

// A task is run by whoever claims it. The claim is exclusive, so a task runs serially and is never
// destroyed while it runs; a wake-up that comes meanwhile is kept and the task queued again.
class TaskCore {
 public:
  TaskCore(std::string name, Executor& executor);
  TaskCore(const TaskCore&) = delete;

  void acquire() noexcept { references_.fetch_add(1, std::memory_order_relaxed); }
  void release() noexcept {
    if (references_.fetch_sub(1, std::memory_order_acq_rel) == 1) delete this;
  }

  void start();
  void wake() noexcept;
  void run() noexcept;

  // Destroys the task's coroutines now, or, when it is running, as soon as it next waits.
  void abort() noexcept;
  // The same, and returns when they are gone: nothing they refer to is used afterwards. Returns at
  // once when this thread is running or destroying them.
  void abort_and_wait() noexcept;

  bool ended() const noexcept { return state_.load(std::memory_order_acquire) & ended_bit; }
  // Gives up the result. It is destroyed now, or when the task ends; not when the last reference is
  // dropped, because the caller may hold a lock then.
  void forget_result() noexcept;

  // Answers ended(), or leaves the waiter to be woken then.
  bool wait_for_end(Waiter& waiter, Context& context) noexcept;

  // For the dump: one task with the places where its coroutines wait. Empty when it has ended.
  std::string describe();

  std::uint64_t id() const { return id_; }
  const std::string& name() const { return name_; }
  Executor& executor() const { return executor_; }

  std::shared_ptr<TaskListener> listener;  // set before start()

 protected:
  virtual ~TaskCore();
  virtual Chain& chain() = 0;
  // Runs the coroutines until they wait; true when the outermost has returned.
  virtual bool poll(Context& context) noexcept = 0;
  // Keeps the outcome, or that there is none, and destroys the coroutines.
  virtual void finish(bool returned) noexcept = 0;
  virtual void destroy_result() noexcept = 0;

 private:
  enum Bits : std::uint32_t {
    claimed_bit = 1,
    woken_bit = 2,
    ended_bit = 4,
    aborted_bit = 8,
    forgotten_bit = 16,
  };

  class OnThisThread;
  bool is_on_this_thread() const noexcept;
  void drop_result() noexcept;
  bool claim(std::uint32_t required) noexcept;
  void unclaim(bool returned) noexcept;

  std::atomic<std::uint32_t> state_ = 0;
  std::atomic<std::uint32_t> references_ = 1;
  const std::uint64_t id_;
  const std::string name_;
  Executor& executor_;
  std::shared_ptr<TaskRegistry> registry_;
  std::mutex mutex_;
  WaitList waiting_for_end_{mutex_};
  TaskCore* outer_ = nullptr;  // the task below this one on the stack of its thread

  friend class TaskRegistry;
  TaskCore* previous_ = nullptr;
  TaskCore* next_ = nullptr;
};

// All tasks that have not ended, in the order of their start.
class TaskRegistry {
 public:
  void add(TaskCore& task);
  void remove(TaskCore& task);
  void abort_all();
  std::string describe();

 private:
  std::vector<TaskRef> all();

  std::mutex mutex_;
  TaskCore* first_ = nullptr;
  TaskCore* last_ = nullptr;
};

// The executor of the task that this thread runs or destroys; between tasks, the one that was set
// for the thread, or null.
Executor* current_executor();
void set_executor_between_tasks(Executor* executor);

}  // namespace async::detail
