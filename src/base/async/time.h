// Time as tasks see it: sleeping, deadlines, intervals.
//
// Code that waits asks these functions for the time, never the system's clocks: a Runtime with a
// test clock (runtime.h) then drives all of it.

#pragma once

#include <chrono>
#include <expected>
#include <optional>

#include "async/future.h"
#include "async/task.h"
#include "platform/clock.h"
#include "timing/date_time.h"

namespace async {

using Duration = std::chrono::nanoseconds;
using Instant = std::chrono::time_point<std::chrono::steady_clock, Duration>;

// Never goes back; stands still while the system sleeps.
Instant now();
// Goes on while the system sleeps, and counts from another start.
platform::ContinuousClock::time_point continuous_now();
// The calendar's time. Anybody may set it, forwards or backwards.
timing::WallTime wall_now();

// Far enough to be never.
inline constexpr Instant never = Instant::max();
// The instant after `duration`; durations too long to be counted end never.
Instant after(Duration duration);

namespace detail {
class Timers;

// A future's entry among the timers of its runtime. Leaves them when it is dropped.
class Timer {
 public:
  Timer() = default;
  Timer(Timer&& other) noexcept { assert(!other.place_); }
  ~Timer() { cancel(); }

  // True when the deadline has passed; else the task is woken then, or at an earlier one that it
  // has named before.
  bool passed(Instant deadline, Context& context) noexcept;
  void cancel() noexcept;

 private:
  friend class Timers;
  Timers* timers_ = nullptr;  // set for good by the first wait
  TaskCore* task_ = nullptr;
  TaskRef kept_task_;
  Instant deadline_ = {};
  std::atomic<std::size_t> place_ = 0;  // in the heap, counted from 1; 0 when not set
};
}  // namespace detail

// A loop whose deadline keeps moving keeps one of these, resets it and awaits it again and again.
// Moving it to a later time costs neither a lock nor a system call.
class [[nodiscard]] Sleep {
 public:
  using Output = void;
  explicit Sleep(Instant deadline) : deadline_(deadline) {}

  bool poll(Context& context) noexcept { return timer_.passed(deadline_, context); }
  void take() {}

  void reset(Instant deadline) { deadline_ = deadline; }
  Instant deadline() const { return deadline_; }

 private:
  Instant deadline_;
  detail::Timer timer_;
};

inline Sleep sleep_until(Instant deadline) { return Sleep(deadline); }
inline Sleep sleep(Duration duration) { return Sleep(after(duration)); }

struct TimedOut {};

// A future with a deadline. One that is ready when the deadline passes is still taken.
template <Future F>
class [[nodiscard]] Deadline {
 public:
  using Output = std::expected<typename F::Output, TimedOut>;

  Deadline(Instant deadline, F future) : future_(std::move(future)), sleep_(deadline) {}

  bool poll(Context& context) noexcept {
    ready_ = future_.poll(context);
    return ready_ || sleep_.poll(context);
  }
  Output take() {
    if (!ready_) return std::unexpected(TimedOut{});
    if constexpr (std::is_void_v<typename F::Output>) {
      future_.take();
      return {};
    } else {
      return future_.take();
    }
  }

 private:
  F future_;
  Sleep sleep_;
  bool ready_ = false;
};

// auto answer = co_await timeout(5s, ask(question));
// if (!answer) ...
template <class F>
auto timeout_at(Instant deadline, F&& future) {
  return Deadline(deadline, as_future(std::forward<F>(future)));
}
template <class F>
auto timeout(Duration duration, F&& future) {
  return timeout_at(after(duration), std::forward<F>(future));
}

// How an Interval treats ticks that nobody waited for in time.
enum class MissedTicks {
  burst,  // ticks at once for each of them
  delay,  // the next tick comes a full period after the late one
  skip,   // the next tick comes at the next multiple of the period
};

// Ticks at its start, and then once a period.
class Interval {
 public:
  explicit Interval(Duration period, MissedTicks missed = MissedTicks::burst)
      : Interval(now(), period, missed) {}
  Interval(Instant first, Duration period, MissedTicks missed = MissedTicks::burst);

  class [[nodiscard]] Tick {
   public:
    using Output = Instant;
    explicit Tick(Interval& interval) : interval_(interval) {}
    bool poll(Context& context) noexcept { return timer_.passed(interval_.next_, context); }
    Instant take() { return interval_.advance(); }

   private:
    Interval& interval_;
    detail::Timer timer_;
  };

  // Completes at the next tick, with the instant for which it was due.
  Tick tick() { return Tick(*this); }
  // The next tick comes a full period from now, or at `next`; the others follow it.
  void reset() { next_ = after(period_); }
  void reset_at(Instant next) { next_ = next; }
  Duration period() const { return period_; }

 private:
  Instant advance();

  Instant next_;
  Duration period_;
  MissedTicks missed_;
};

// For loops whose interval may not be there: then it never ticks. A deadline that may not be there
// is an Instant that may be `never`.
inline std::optional<Interval::Tick> tick(std::optional<Interval>& interval) {
  if (!interval) return std::nullopt;
  return interval->tick();
}

}  // namespace async
