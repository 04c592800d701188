// How the threads of a pool share its tasks. Internal.

#pragma once

#include <memory>

#include "async/future.h"
#include "async/reactor.h"

namespace async::detail {

// Each thread keeps the first task that it wakes and runs that next, so that a question and its
// answer cost no switch of threads; the others are offered to all threads at once. A kept task does
// not wait long for a waker that stalls: while tasks are being kept, an idle thread looks after
// them every millisecond and offers to all what it finds.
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
