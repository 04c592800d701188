// How the threads of a pool share its tasks. Internal.

#pragma once

#include <memory>

#include "async/future.h"
#include "async/reactor.h"

namespace async::detail {

// Waking another thread takes longer than most tasks run. So each thread keeps the tasks that it
// wakes and runs them next, in their order. They do not wait long for one that stalls or computes:
// while tasks are being kept, an idle thread looks after them every millisecond, and offers to all
// those whose thread is slow.
class Workers {
 public:
  Workers(boost::asio::io_context& io, unsigned count);
  ~Workers();

  // Makes the calling thread the worker of this number, until the io_context stops.
  void work(unsigned number);
  void post(TaskRef task);  // from any thread

  struct Pool;

 private:
  std::unique_ptr<Pool> pool_;
};

}  // namespace async::detail
