// The threads behind blocking(). Internal.

#pragma once

#include <chrono>
#include <condition_variable>
#include <deque>
#include <map>
#include <memory>
#include <mutex>
#include <thread>

#include "async/blocking.h"

namespace async::detail {

// Starts a thread whenever a job finds none free, so that jobs which wait for each other do not
// starve; a thread without work ends after ten seconds. Each thread keeps the pool alive.
class BlockingPool : public std::enable_shared_from_this<BlockingPool> {
 public:
  ~BlockingPool();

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
  std::map<std::thread::id, std::thread> threads_;
  // The last that has left work(); it joins the one before it. The C library frees what it keeps
  // for a thread at the very end, and a process that exits before then is reported as leaking.
  std::thread ending_;
  unsigned idle_ = 0;
  bool stopping_ = false;
};

BlockingPool& blocking_pool();

}  // namespace async::detail
