#pragma once

#include <string>

#include "async/channel.h"
#include "async/task.h"

namespace actor_debugging {

// The filter of the daemon's log that changes at run time.
class LogFilter {
 public:
  explicit LogFilter(async::Sender<std::string> logger) : logger_(std::move(logger)) {}

  const std::string& text() const { return text_; }
  // False when nothing logs any more. Waits while the logger is behind.
  async::Task<bool> set(std::string text) {
    text_ = text;
    co_return co_await logger_.send(std::move(text));
  }

 private:
  async::Sender<std::string> logger_;
  std::string text_;
};

}  // namespace actor_debugging
