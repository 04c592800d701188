#pragma once

#include <functional>
#include <optional>
#include <string>

#include "async/spawn.h"
#include "async/time.h"
#include "events/log.h"
#include "vayl_ipc/ipc_error.h"

namespace connection_quality {

// Repeats a step once a period, and at once when it is started. A step that takes longer leaves out
// the ticks that it has missed.
class Polling {
 public:
  Polling(std::string name, async::Duration period, std::function<async::Task<>()> step)
      : name_(std::move(name)), period_(period), step_(std::move(step)) {}

  void start() {
    if (!running_) running_ = async::spawn_local(name_, run());
  }
  void pause() { running_ = {}; }
  bool is_running() const { return static_cast<bool>(running_); }

 private:
  async::Task<> run() {
    async::Interval interval(period_, async::MissedTicks::skip);
    while (true) {
      co_await interval.tick();
      co_await step_();
    }
  }

  std::string name_;
  async::Duration period_;
  std::function<async::Task<>()> step_;
  async::TaskHandle<> running_;
};

// The value of a daemon's answer. An error is only logged: a card without data stays empty.
template <class T>
std::optional<T> value_of(std::expected<T, vayl_ipc::IpcError> answer, std::string_view what) {
  if (answer) return *std::move(answer);
  LOG_DEBUG("The diagnostics page lacks an answer").with("what", what).with("err", answer.error());
  return std::nullopt;
}

}  // namespace connection_quality
