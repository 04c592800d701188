// Tasks on a thread that has an event loop of its own, such as that of a window system.
//
//   async::LocalThread tasks(runtime, [&loop] { loop.post([] { ... tasks.poll(); }); });
//
// While it lives, everything on its thread may start tasks, with spawn() and spawn_local(), as if
// it were a task itself.

#pragma once

#include <functional>

#include "async/runtime.h"

namespace async {

class LocalThread {
 public:
  // `wake` has the loop call poll() once, soon. It is called on any thread, under a lock, and must
  // not come back here. The runtime has threads of its own, and outlives this.
  LocalThread(Runtime& runtime, std::function<void()> wake);
  // Must run on the same thread. Aborts the tasks that are left.
  ~LocalThread();
  LocalThread(const LocalThread&) = delete;

  // Runs the local tasks that can go on. Those that are woken by it wait for the next poll, so that
  // the loop's own events come in between. No task may call it, not even through a loop inside.
  void poll();

 private:
  detail::Executor* executor_;
};

}  // namespace async
