/*
 * Runs blocking functions on a pool of threads. The first poll of a job submits it; work() takes
 * it from the queue, and run() calls it, keeps what it throws and wakes the waiting tasks, whose
 * next poll finds returned_ set. The mutex of a job guards its flags and waiters, that of the pool
 * its queue, threads and counters.
 */
#include "async/blocking.h"

#include <chrono>
#include <system_error>
#include <thread>
#include <utility>

#include "async/blocking_pool.h"
#include "async/inherited.h"

namespace async::detail {

bool BlockingJob::poll(Waiter& waiter, Context& context) noexcept {
  if (waiter.waiting()) return false;
  std::unique_lock lock(mutex_);
  if (returned_) return true;
  waiting_.add(waiter, context);
  if (!std::exchange(started_, true)) {
    lock.unlock();
    blocking_pool().submit(shared_from_this());
  }
  return false;
}

void BlockingJob::run() noexcept {
  auto of_thread = std::exchange(inherited_values(), std::move(inherited_));
  try {
    call();
  } catch (...) {
    thrown_ = std::current_exception();
  }
  inherited_values() = std::move(of_thread);
  // The result or exception is stored before returned_ is set under the mutex, so a task that sees
  // the flag can take either.
  std::lock_guard lock(mutex_);
  returned_ = true;
  waiting_.wake_all();
}

BlockingPool::~BlockingPool() {
  if (ending_.joinable()) ending_.detach();  // it has outlasted stop(), and may be this thread
}

void BlockingPool::submit(std::shared_ptr<BlockingJob> job) {
  std::lock_guard lock(mutex_);
  jobs_.push_back(std::move(job));
  // A notified thread counts as idle until it wakes, so idle threads are compared with queued
  // jobs: with one idle and a second job queued before it wakes, 1 >= 2 is false and a thread is
  // started.
  if (idle_ >= jobs_.size() || threads_.size() == most_threads) {
    changed_.notify_one();
    return;
  }
  try {
    std::thread thread([self = shared_from_this()] { self->work(); });
    // The new thread first needs the mutex held here, so its entry is in the map before work()
    // extracts it.
    threads_.emplace(thread.get_id(), std::move(thread));
  } catch (const std::system_error&) {
    if (threads_.empty()) throw;  // else one of them will come to it
  }
}

void BlockingPool::work() {
  std::unique_lock lock(mutex_);
  while (!stopping_ || !jobs_.empty()) {
    if (jobs_.empty()) {
      ++idle_;
      bool called = changed_.wait_for(lock, std::chrono::seconds(10),
                                      [this] { return stopping_ || !jobs_.empty(); });
      --idle_;
      if (!called) break;
      continue;
    }
    auto job = std::move(jobs_.front());
    jobs_.pop_front();
    lock.unlock();
    job->run();
    job.reset();
    lock.lock();
  }
  auto own = threads_.extract(std::this_thread::get_id());
  auto before = std::exchange(ending_, std::move(own.mapped()));
  changed_.notify_all();
  lock.unlock();
  // Joined without the mutex. If threads A, B and C leave in turn, B joins A, C joins B, and
  // stop() joins C.
  if (before.joinable()) before.join();
}

bool BlockingPool::busy() {
  std::lock_guard lock(mutex_);
  return !jobs_.empty() || idle_ < threads_.size();
}

void BlockingPool::stop(std::chrono::nanoseconds patience) {
  std::unique_lock lock(mutex_);
  stopping_ = true;
  changed_.notify_all();
  changed_.wait_for(lock, patience, [this] { return threads_.empty(); });
  auto last = std::move(ending_);
  lock.unlock();
  if (last.joinable()) last.join();
}

}  // namespace async::detail
