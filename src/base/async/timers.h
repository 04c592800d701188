// The timers of one runtime. Internal.

#pragma once

#include <cstddef>
#include <functional>
#include <mutex>
#include <vector>

#include "async/time.h"

namespace async::detail {

// A heap of the timers that tasks wait for, ordered by deadline. Safe to use from any thread.
class Timers {
 public:
  // `alarm` is told when to call wake_due(). It is called under the lock and must not come back
  // here.
  explicit Timers(std::function<void(Instant)> alarm) : alarm_(std::move(alarm)) {}

  void set(Timer& timer);
  void cancel(Timer& timer);
  // Wakes what is due, and tells the next deadline.
  void wake_due(Instant now);
  Instant earliest();

 private:
  void place(std::size_t at, Timer* timer);
  void rise(std::size_t at);
  void sink(std::size_t at);
  void remove(Timer& timer);

  std::function<void(Instant)> alarm_;
  std::mutex mutex_;
  std::vector<Timer*> heap_;
  Instant alarm_at_ = never;  // not taken back for a timer that goes: ringing in vain costs less
};

// The clock of tests: stands still until the runtime moves it on. One at a time in a process.
class TestClock {
 public:
  TestClock();
  ~TestClock();
  static void move_to(Instant instant);
  static void let_system_sleep(Duration duration);
  static void set_wall_time(timing::WallTime time);
};

}  // namespace async::detail
