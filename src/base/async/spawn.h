// Tasks that run on their own.
//
//   reader_ = spawn("socket reader", read_loop());     // on all cores
//   auto answer = co_await handle.wait();              // std::expected<T, TaskFailure>
//
// A handle owns its task. Dropping the handle aborts the task and returns when the task's frames
// are gone, so a task may use the object that holds its handle, if the handle is the last member.
// Only a task that drops its own handle goes on, to its next wait.
//
// Dropping a handle may wait for the task, and may destroy its frames on this thread; so may
// abort() do the latter. Hold no lock then that the task may want, and let no two tasks drop each
// other's handles.
//
// A task that works for long without waiting takes one of few threads, and holds up the tasks that
// it woke for two milliseconds. Such work belongs in blocking().

#pragma once

#include <expected>
#include <memory>
#include <string>

#include "async/task.h"
#include "async/task_core.h"

namespace async {

// Why a task has no result: it was aborted, or something was thrown inside and nobody caught it.
struct TaskFailure {
  bool aborted = false;
  std::string text;  // of what was thrown

  std::string to_text() const { return aborted ? "task was aborted" : "task failed: " + text; }
};

// Told, on the thread that ran the task, of whatever leaves it because nobody caught it, before
// the task counts as ended. There is one in a process.
using UncaughtHandler = void (*)(const std::exception_ptr& thrown);
void set_uncaught_handler(UncaughtHandler handler);

namespace detail {

// Whoever only waits for a task to end need not look at how it did.
template <class T>
inline constexpr bool may_fail<std::expected<T, TaskFailure>> = false;

// Tells the handler.
TaskFailure failure_of(const std::exception_ptr& thrown);

template <class T>
class SpawnedTask final : public TaskCore {
 public:
  using Outcome = std::expected<T, TaskFailure>;

  SpawnedTask(std::string name, Executor& executor, Task<T> task)
      : TaskCore(std::move(name), executor), task_(std::in_place, std::move(task)) {}

  Outcome take_outcome() { return std::move(*outcome_); }

 private:
  Chain& chain() override { return task_->chain(); }
  bool poll(Context& context) noexcept override { return task_->poll(context); }
  void finish(bool returned) noexcept override {
    if (!returned) {
      outcome_.emplace(std::unexpected(TaskFailure{.aborted = true, .text = {}}));
    } else if (auto& thrown = task_->thrown()) {
      outcome_.emplace(std::unexpected(failure_of(thrown)));
    } else if constexpr (std::is_void_v<T>) {
      outcome_.emplace();
    } else {
      outcome_.emplace(task_->take());
    }
    task_.reset();
  }
  void destroy_result() noexcept override { outcome_.reset(); }

  std::optional<PinnedTask<T>> task_;
  std::optional<Outcome> outcome_;
};

// The executor for new tasks of the running runtime, and the one of this thread's own tasks.
Executor& shared_executor();
Executor& local_executor();

}  // namespace detail

template <class T = void>
class [[nodiscard]] TaskHandle {
 public:
  TaskHandle() = default;                                             // of no task
  explicit TaskHandle(detail::SpawnedTask<T>* task) : task_(task) {}  // takes over the reference
  TaskHandle(TaskHandle&& other) noexcept : task_(std::exchange(other.task_, nullptr)) {}
  TaskHandle& operator=(TaskHandle&& other) noexcept {
    TaskHandle old(std::exchange(task_, std::exchange(other.task_, nullptr)));
    return *this;
  }
  ~TaskHandle() {
    if (task_) task_->abort_and_wait();
    std::move(*this).detach();
  }

  class [[nodiscard]] Wait {
   public:
    using Output = typename detail::SpawnedTask<T>::Outcome;
    explicit Wait(detail::SpawnedTask<T>* task) : task_(task) {}
    bool poll(Context& context) noexcept { return task_ && task_->wait_for_end(waiter_, context); }
    Output take() { return task_->take_outcome(); }

   private:
    detail::SpawnedTask<T>* task_;
    Waiter waiter_;
  };

  // Completes when the task has ended, never if there is none. The result can be taken once: a loop
  // that waits for a task among other things drops the handle then.
  Wait wait() { return Wait(task_); }
  // Ends the task at its next wait, or at once if it waits; wait() tells when it has ended.
  void abort() {
    if (task_) task_->abort();
  }
  // Lets the task run until it ends by itself or the runtime stops.
  void detach() && {
    if (!task_) return;
    task_->forget_result();
    std::exchange(task_, nullptr)->release();
  }

  bool ended() const { return task_->ended(); }
  std::uint64_t id() const { return task_->id(); }
  const std::string& name() const { return task_->name(); }
  explicit operator bool() const { return task_ != nullptr; }
  const detail::TaskCore& core() const { return *task_; }  // for the runtime

 private:
  detail::SpawnedTask<T>* task_ = nullptr;
};

namespace detail {
template <class T>
TaskHandle<T> spawn_on(Executor& executor, std::string name, Task<T> task,
                       std::shared_ptr<TaskListener> listener = nullptr) {
  auto* spawned = new SpawnedTask<T>(std::move(name), executor, std::move(task));
  spawned->listener = std::move(listener);
  spawned->start();
  return TaskHandle<T>(spawned);
}
// Compiled once, as nearly every source file starts such tasks.
TaskHandle<> spawn_on(Executor& executor, std::string name, Task<> task,
                      std::shared_ptr<TaskListener> listener = nullptr);
}  // namespace detail

// Starts a task that may run on any thread of the runtime.
template <class T>
TaskHandle<T> spawn(std::string name, Task<T> task) {
  return detail::spawn_on(detail::shared_executor(), std::move(name), std::move(task));
}

// Starts a task that stays on this thread. Only for tasks that Runtime::block_on runs, and theirs.
// Its handle stays here too: dropped elsewhere, it waits until this thread is free.
template <class T>
TaskHandle<T> spawn_local(std::string name, Task<T> task) {
  return detail::spawn_on(detail::local_executor(), std::move(name), std::move(task));
}

}  // namespace async
