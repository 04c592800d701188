// How the threads of a runtime share its tasks. Internal.

#pragma once

#include <memory>

#include "async/future.h"
#include "async/reactor.h"

namespace async::detail {

// Waking another thread takes longer than most tasks run, and what they use is in the cache of the
// core where they ran last. So one thread does all for as long as it keeps up: it waits in the
// reactor, keeps the tasks that are woken there or by its other tasks, and runs them in their
// order.
//
// Nobody waits long for a task that stalls or computes. While there is work, a patrol looks every
// millisecond: it calls a resting thread to a reactor that was left alone for so long, and offers
// to all the tasks whose thread is slow. A thread rests again when it has no tasks and another has
// the reactor.
class Workers {
 public:
  // Starts the threads. Nobody else may run the io_context.
  Workers(boost::asio::io_context& io, unsigned count);
  ~Workers();

  // Returns when the threads have ended. Tasks that are posted afterwards do not run.
  void stop();

  // Any thread may call these two.
  void post(TaskRef task);
  void post_again(TaskRef task);  // after the next visit to the reactor

  struct Pool;

 private:
  std::unique_ptr<Pool> pool_;
};

}  // namespace async::detail
