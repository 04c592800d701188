// The threads behind blocking(). Internal.

#pragma once

#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>

#include "async/blocking.h"

namespace async::detail {

// Starts a thread whenever a job finds none free, so that jobs which wait for each other do not
// starve; a thread without work ends after ten seconds.
class BlockingPool {
 public:
  // Waits for the functions that run; those that have not begun never do.
  ~BlockingPool();

  void submit(std::shared_ptr<BlockingJob> job);
  bool busy();

 private:
  static constexpr unsigned most_threads = 512;

  void work();

  std::mutex mutex_;
  std::condition_variable changed_;
  std::deque<std::shared_ptr<BlockingJob>> jobs_;
  unsigned threads_ = 0;
  unsigned idle_ = 0;
  bool stopping_ = false;
};

BlockingPool& blocking_pool();

}  // namespace async::detail
