// For what is tried again and again, and fails each time in the same way. After the first failures,
// the log files get one line for each attempt, with a count, in place of all that the attempt says.
//
//   events::Repetition attempts("Connecting");
//
//   auto scope = attempts.enter();   // for the rest of the block, and for the tasks that it starts
//   auto connected = co_await connect();
//   if (connected) attempts.begin_anew();
//   else attempts.on_failure(connected.error().to_text());

#pragma once

#include <array>
#include <atomic>
#include <memory>
#include <string>
#include <string_view>

#include "async/inherited.h"

namespace events {

// Whether the running task is inside an attempt that only repeats the last ones. Logs that people
// read leave out its lines; support's own filter and crash reports do not.
bool is_muted();

// Mutes the rest of the block and the tasks that it starts, if `muted`. For a task that works for
// others, one of which may be muted.
async::InheritedScope mute(bool muted);

// For one task. Tasks that were started inside may outlast it.
class Repetition {
 public:
  // `what` lasts forever, and begins a sentence.
  explicit Repetition(std::string_view what) : what_(what) {}

  async::InheritedScope enter() const;

  // The texts are compared, so they must not hold times or ports. Two that take turns, such as
  // those of an attempt and of a check between two attempts, repeat each other as well.
  void on_failure(std::string how);
  // The next attempts are told in full, and so is the rest of this one.
  void begin_anew();

 private:
  const std::string_view what_;
  std::array<std::string, 2> known_;  // the newer one first
  int times_ = 0;
  std::shared_ptr<std::atomic<bool>> is_muted_ = std::make_shared<std::atomic<bool>>(false);
};

}  // namespace events
