/*
 * Gathers lines into blocks under a mutex, and has one detached thread pass them to the output
 * with the mutex released, so that a slow output does not hold up those who log. Emptied blocks
 * are kept for reuse. The counters queued_ and done_ measure the backlog and tell flush() and
 * close() when to return.
 */
#include "logger/background_writer.h"

#include <algorithm>
#include <chrono>
#include <thread>

#include "platform/prefetch.h"

namespace logger {

using namespace std::chrono_literals;

namespace {
constexpr std::size_t block_size = 65'536;
constexpr std::size_t most_spare = 32;  // 2 MiB for a log that once was busy
}  // namespace

std::shared_ptr<BackgroundWriter> BackgroundWriter::start(std::unique_ptr<LineOutput> output) {
  std::shared_ptr<BackgroundWriter> writer(new BackgroundWriter(std::move(output)));
  // The thread's own pointer keeps the writer alive until run() returns, which takes a close().
  std::thread([writer] { writer->run(); }).detach();
  return writer;
}

void BackgroundWriter::write(std::string_view head, std::string_view tail) {
  std::unique_lock lock(mutex_);
  // Lines in the thread's hands still count, as done_ grows only after their block is written.
  if (closed_ || queued_ - done_ >= capacity) return;
  auto size = head.size() + tail.size();
  // A line is never split: one of 100,000 bytes gets a block of its own, reserved at that size.
  if (blocks_.empty() || blocks_.back().text.size() + size > block_size) {
    if (spare_.empty()) {
      blocks_.emplace_back();
    } else {
      blocks_.push_back(std::move(spare_.back()));
      spare_.pop_back();
    }
    blocks_.back().text.reserve(std::max(block_size, size));
  }
  Lines& block = blocks_.back();
  block.text += head;
  block.text += tail;
  block.ends.push_back(block.text.size());
  // The thread read this memory last. A line that had to wait for it would cost half as much again.
  const char* next = block.text.data() + block.text.size();
  for (int ahead : {64, 128}) platform::prefetch_for_writing(next + ahead);
  ++queued_;
  if (std::exchange(idle_, false)) {
    lock.unlock();
    changed_.notify_one();
  }
}

void BackgroundWriter::run() {
  std::unique_lock lock(mutex_);
  while (true) {
    idle_ = blocks_.empty();
    changed_.wait(lock, [this] { return !blocks_.empty() || closed_; });
    if (blocks_.empty()) return;
    for (Lines& block : std::exchange(blocks_, {})) {
      lock.unlock();
      output_->write(block);
      lock.lock();
      done_ += block.ends.size();
      // Blocks that grew past 131,072 bytes are freed, so one huge line does not hold on to its
      // memory.
      if (spare_.size() < most_spare && block.text.capacity() <= 2 * block_size) {
        block.text.clear();
        block.ends.clear();
        spare_.push_back(std::move(block));
      }
    }
    written_.notify_all();
    // Lines that follow soon are written together, and whoever logs them has nobody to wake.
    changed_.wait_for(lock, 1ms, [this] { return closed_ || (flushing_ > 0 && !blocks_.empty()); });
  }
}

void BackgroundWriter::flush() {
  std::unique_lock lock(mutex_);
  wait_until_written(lock);
}

void BackgroundWriter::close() {
  std::unique_lock lock(mutex_);
  closed_ = true;
  wait_until_written(lock);
}

void BackgroundWriter::wait_until_written(std::unique_lock<std::mutex>& lock) {
  ++flushing_;
  changed_.notify_one();
  // Counts only the lines queued before the call, so a steady stream of new ones cannot prolong
  // the wait.
  written_.wait_for(lock, 1s, [this, all = queued_] { return done_ >= all; });
  --flushing_;
}

}  // namespace logger
