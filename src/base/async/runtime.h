// The runtime: threads that run tasks, their timers, their input and output.
//
//   async::Runtime runtime;
//   runtime.block_on(main_task());
//
// Work that must not wait for anything else, such as the packet loop, gets a runtime of its own
// with one thread, and is started there with spawner(). Channels reach from one runtime into
// another.
//
// In tests, Runtime({.test_clock = true}) runs everything on the calling thread and keeps a clock
// of its own, which jumps to the next timer as soon as every task waits. Blocking work holds the
// clock; bytes that another process or thread may still send do not. It is the clock of the whole
// process, so no other runtime may run beside it.
//
// Nothing that waits through a runtime may outlive it, and no other thread may wake its tasks while
// it is being destroyed.

#pragma once

#include <memory>
#include <stdexcept>
#include <string>

#include "async/spawn.h"
#include "async/time.h"

namespace async {

// Thrown by block_on() when its task threw.
struct TaskFailed : std::runtime_error {
  using runtime_error::runtime_error;
};

// Starts tasks in one runtime, from any thread: also from those that run no task, or the tasks of
// another runtime. The runtime outlives it.
class Spawner {
 public:
  static Spawner current() { return Spawner(detail::shared_executor()); }  // of the running task

  template <class T>
  TaskHandle<T> spawn(std::string name, Task<T> task) const {
    return detail::spawn_on(*executor_, std::move(name), std::move(task));
  }

 private:
  friend class Runtime;
  explicit Spawner(detail::Executor& executor) : executor_(&executor) {}

  detail::Executor* executor_;
};

class Runtime {
 public:
  struct Options {
    unsigned threads = 0;  // 0: one per core
    // No threads of its own: all tasks run within block_on. For programs that are soon done.
    bool on_calling_thread = false;
    bool test_clock = false;
    // How long the destructor waits for blocking work that nobody waits for any more.
    Duration blocking_patience = std::chrono::seconds(2);
  };

  Runtime() : Runtime(Options{}) {}
  explicit Runtime(Options options);
  // Aborts the tasks that are left, after the threads have stopped.
  ~Runtime();
  Runtime(const Runtime&) = delete;

  // Runs `task` on this thread, and with it the tasks that it spawns locally; those are aborted
  // when it has returned. What it throws is thrown on as TaskFailed. No task may call it.
  template <class T>
  T block_on(Task<T> task) {
    CallingThread local(*this);
    auto main = detail::spawn_on(local.executor(), "main", std::move(task));
    local.run_until_ended(main.core());
    auto outcome = main.wait().take();
    if (!outcome) throw TaskFailed(outcome.error().text);
    if constexpr (!std::is_void_v<T>) return std::move(*outcome);
  }

  Spawner spawner();

  // Every task that has not ended, with the places where it waits. From any thread.
  std::string dump_tasks();

  // With the test clock: sets the calendar's time, as its user or a time server would.
  void set_wall_time(timing::WallTime time);

  struct Parts;
  struct Local;

 private:
  friend class LocalThread;

  // The calling thread while it runs tasks of its own.
  class CallingThread {
   public:
    explicit CallingThread(Runtime& runtime);
    ~CallingThread();
    detail::Executor& executor();
    void run_until_ended(const detail::TaskCore& task);

   private:
    Parts& parts_;
    std::unique_ptr<Local> local_;
  };

  std::unique_ptr<Parts> parts_;
};

}  // namespace async
