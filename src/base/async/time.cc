/*
 * Supplies the clocks that tasks read, the arithmetic of intervals and the heap of timers behind
 * every sleep. Under a test clock the three clocks are one atomic reading and two offsets, so
 * moving the reading moves them all. A poll enters its timer in the heap; wake_due() takes out
 * those that are due and wakes their tasks, which then poll again. The mutex guards the heap,
 * while a timer's place_ tells its owner without the lock whether it is still in there.
 */
#include "async/time.h"

#include <atomic>
#include <stdexcept>

#include "async/task_core.h"
#include "async/timers.h"
#include "platform/awake_clock.h"

namespace async {

namespace {

// Nanoseconds; 0 while the system's clocks are used.
std::atomic<std::int64_t> test_now = 0;
std::atomic<std::int64_t> test_slept = 0;        // continuous_now() less test_now
std::atomic<std::int64_t> test_wall_offset = 0;  // wall time less test_now

}  // namespace

Instant now() {
  if (auto test = test_now.load(std::memory_order_relaxed)) return Instant(Duration(test));
  return platform::awake_now();
}

platform::ContinuousClock::time_point continuous_now() {
  if (auto test = test_now.load(std::memory_order_relaxed)) {
    return platform::ContinuousClock::time_point(
        Duration(test + test_slept.load(std::memory_order_relaxed)));
  }
  return platform::ContinuousClock::now();
}

timing::WallTime wall_now() {
  if (auto test = test_now.load(std::memory_order_relaxed)) {
    return timing::WallTime(Duration(test + test_wall_offset.load(std::memory_order_relaxed)));
  }
  return std::chrono::system_clock::now();
}

namespace {

Instant later(Instant start, Duration duration) {
  // Compares with the room that is left, because start + duration could overflow: Duration::max()
  // from any start after the epoch gives never.
  return duration > never - start ? never : start + duration;
}

}  // namespace

Instant after(Duration duration) { return later(now(), duration); }

Interval::Interval(Instant first, Duration period, MissedTicks missed)
    : next_(first), period_(period), missed_(missed) {
  if (period <= Duration::zero()) throw std::logic_error("an interval needs a period above zero");
}

Instant Interval::advance() {
  Instant due = next_;
  Instant late = now();
  // A timer may come a few milliseconds late by itself; that is no missed tick.
  if (missed_ == MissedTicks::burst || late - due <= std::chrono::milliseconds(5)) {
    // Counts from the due time and not from now, so small delays do not add up.
    next_ = later(due, period_);
  } else if (missed_ == MissedTicks::delay) {
    next_ = later(late, period_);
  } else {
    // Due at 10s, seen at 35s, period 10s: 25s late, 5s into the current period, so the next tick
    // is 5s ahead, at 40s.
    next_ = later(late, period_ - (late - due) % period_);
  }
  return due;
}

namespace detail {

bool Timer::passed(Instant deadline, Context& context) noexcept {
  if (place_.load(std::memory_order_acquire)) {
    // An earlier entry is left alone: set for 5s and moved to 8s, the timer wakes the task at 5s,
    // and that poll sets it for 8s. An entry that is too late must leave the heap first, as its
    // deadline decides its position.
    if (deadline >= deadline_) return false;
    timers_->cancel(*this);
  }
  if (deadline <= now()) return true;
  if (deadline == never) return false;
  deadline_ = deadline;
  task_ = &context.task();
  context.keep_task(kept_task_);
  timers_ = context.task().executor().timers;
  timers_->set(*this);
  return false;
}

void Timer::cancel() noexcept {
  // Zero means that Timers has finished with this timer, or that it was never set and timers_ may
  // be null.
  if (place_.load(std::memory_order_acquire)) timers_->cancel(*this);
}

// Writes the slot and the timer's own place together; remove() finds the slot through that place.
void Timers::place(std::size_t at, Timer* timer) {
  heap_[at] = timer;
  timer->place_.store(at + 1, std::memory_order_release);
}

void Timers::rise(std::size_t at) {
  Timer* timer = heap_[at];
  for (; at > 0 && timer->deadline_ < heap_[(at - 1) / 2]->deadline_; at = (at - 1) / 2) {
    place(at, heap_[(at - 1) / 2]);
  }
  place(at, timer);
}

void Timers::sink(std::size_t at) {
  Timer* timer = heap_[at];
  for (std::size_t child = 2 * at + 1; child < heap_.size(); child = 2 * at + 1) {
    if (child + 1 < heap_.size() && heap_[child + 1]->deadline_ < heap_[child]->deadline_) ++child;
    if (timer->deadline_ <= heap_[child]->deadline_) break;
    place(at, heap_[child]);
    at = child;
  }
  place(at, timer);
}

void Timers::set(Timer& timer) {
  std::lock_guard lock(mutex_);
  heap_.push_back(&timer);
  rise(heap_.size() - 1);
  // The alarm is touched only when the new timer comes before the one it is set for.
  if (timer.deadline_ < alarm_at_) alarm_(alarm_at_ = timer.deadline_);
}

// Needs the lock held and the timer in the heap.
void Timers::remove(Timer& timer) {
  std::size_t at = timer.place_.load(std::memory_order_relaxed) - 1;
  Timer* last = heap_.back();
  heap_.pop_back();
  if (last != &timer) {
    heap_[at] = last;
    // The last timer fills the gap. Coming from another branch, it may be later than its new
    // children or earlier than its new parent, so both directions are tried.
    sink(at);
    rise(last->place_.load(std::memory_order_relaxed) - 1);
  }
  // From here on the timer's owner may destroy it without taking the lock.
  timer.place_.store(0, std::memory_order_release);
}

void Timers::cancel(Timer& timer) {
  std::lock_guard lock(mutex_);
  // Checked again under the lock, since wake_due() may have removed the timer after the caller
  // looked.
  if (timer.place_.load(std::memory_order_relaxed)) remove(timer);
}

void Timers::wake_due(Instant now) {
  std::lock_guard lock(mutex_);
  while (!heap_.empty() && heap_.front()->deadline_ <= now) {
    // Taken before remove(), after which the timer may be destroyed and can no longer name its
    // task.
    TaskRef task(heap_.front()->task_);
    remove(*heap_.front());
    task.wake();
  }
  alarm_at_ = heap_.empty() ? never : heap_.front()->deadline_;
  if (alarm_at_ != never) alarm_(alarm_at_);
}

Instant Timers::earliest() {
  std::lock_guard lock(mutex_);
  return heap_.empty() ? never : heap_.front()->deadline_;
}

TestClock::TestClock() {
  if (test_now != 0) throw std::logic_error("a process can have one test clock at a time");
  Duration real = std::chrono::steady_clock::now().time_since_epoch();
  Duration wall = std::chrono::system_clock::now().time_since_epoch();
  test_wall_offset = (wall - real).count();
  test_slept = 0;
  // Set last: a value other than zero is what switches the clock functions over to the offsets
  // above.
  test_now = real.count();
}

TestClock::~TestClock() { test_now = 0; }

void TestClock::move_to(Instant instant) { test_now = instant.time_since_epoch().count(); }

void TestClock::let_system_sleep(Duration duration) {
  test_slept += duration.count();
  test_wall_offset += duration.count();
}

void TestClock::set_wall_time(timing::WallTime time) {
  // Stored as a distance from test_now, so the wall time goes on from here as the test clock
  // moves.
  test_wall_offset = time.time_since_epoch().count() - test_now;
}

}  // namespace detail
}  // namespace async
