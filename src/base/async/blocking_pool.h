// The threads behind blocking(). Internal.

#pragma once

#include <chrono>
#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>

#include "async/blocking.h"

namespace async::detail {

// Starts a thread whenever a job finds none free, so that jobs which wait for each other do not
// starve; a thread without work ends after ten seconds. Each thread keeps the pool alive.
class BlockingPool : public std::enable_shared_from_this<BlockingPool> {
 public:
  void submit(std::shared_ptr<BlockingJob> job);
  bool busy();
  // Waits for the functions that are left, but no longer than this: the others go on unobserved.
  void stop(std::chrono::nanoseconds patience);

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
