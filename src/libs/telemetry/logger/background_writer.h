// Writes lines to an output that may be slow, without making the logging threads wait.

#pragma once

#include <condition_variable>
#include <cstddef>
#include <memory>
#include <mutex>
#include <string_view>
#include <vector>

#include "logger/line_output.h"

namespace logger {

// A queue and a thread that writes what is in it. Used by any thread; the thread keeps the writer
// alive until it has ended, after close().
class BackgroundWriter {
 public:
  static constexpr std::size_t capacity = 128'000;  // lines

  static std::shared_ptr<BackgroundWriter> start(std::unique_ptr<LineOutput> output);
  BackgroundWriter(const BackgroundWriter&) = delete;

  // Queues the two parts as one line, which ends with a line feed. It is lost when the queue is
  // full or closed.
  void write(std::string_view head, std::string_view tail = {});

  // Waits, for a second at most, until the lines queued so far are written.
  void flush();
  // The same, and takes no more lines.
  void close();

 private:
  explicit BackgroundWriter(std::unique_ptr<LineOutput> output) : output_(std::move(output)) {}
  void run();
  void wait_until_written(std::unique_lock<std::mutex>& lock);

  const std::unique_ptr<LineOutput> output_;  // the thread's

  std::mutex mutex_;
  std::condition_variable changed_;  // for the thread
  std::condition_variable written_;  // for those who flush
  std::vector<Lines> blocks_;        // the queue
  std::vector<Lines> spare_;         // empty blocks, for their memory
  std::size_t queued_ = 0;           // lines since the start
  std::size_t done_ = 0;             // of them written
  int flushing_ = 0;                 // threads that wait for it
  bool idle_ = false;                // the thread must be woken
  bool closed_ = false;
};

// Closes the writer when it goes: kept by main() so that the last lines are written.
class WriterGuard {
 public:
  explicit WriterGuard(std::shared_ptr<BackgroundWriter> writer) : writer_(std::move(writer)) {}
  WriterGuard(WriterGuard&&) = default;
  WriterGuard& operator=(WriterGuard&&) = delete;
  ~WriterGuard() {
    if (writer_) writer_->close();
  }

  const std::shared_ptr<BackgroundWriter>& writer() const { return writer_; }

 private:
  std::shared_ptr<BackgroundWriter> writer_;
};

}  // namespace logger
