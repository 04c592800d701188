/*
 * Hands out a number of permits in the order in which they were asked for, with the count, the
 * queue and the closed flag under one mutex. An acquire that cannot be met at once joins the
 * queue; add() or close() then settles its state and wakes it, and the next poll only reports the
 * outcome. Granted permits are already subtracted from the free ones.
 */
#include "async/semaphore.h"

namespace async {

// The lock is held.
bool Semaphore::take(std::size_t count) {
  // Refusing while anybody waits keeps small requests from overtaking large ones: with 2 free and
  // 3 wanted by the first in line, a request for 1 fails too.
  if (closed_ || !waiting_.empty() || free_ < count) return false;
  free_ -= count;
  return true;
}

std::optional<Semaphore::Permit> Semaphore::try_acquire(std::size_t count) {
  std::lock_guard lock(mutex_);
  if (!take(count)) return std::nullopt;
  return Permit(*this, count);
}

void Semaphore::add(std::size_t count) {
  std::lock_guard lock(mutex_);
  free_ += count;
  while (!waiting_.empty()) {
    auto& first = static_cast<Acquire&>(*waiting_.first());
    if (first.wanted_ > free_) break;
    free_ -= first.wanted_;
    // Comes before pop(), since poll() reads the state without the lock once the waiter is off the
    // list.
    first.state_ = Acquire::State::granted;
    waiting_.pop().wake();
  }
}

void Semaphore::close() {
  std::lock_guard lock(mutex_);
  closed_ = true;
  while (!waiting_.empty()) {
    static_cast<Acquire&>(*waiting_.first()).state_ = Acquire::State::closed;
    waiting_.pop().wake();
  }
}

bool Semaphore::closed() const {
  std::lock_guard lock(mutex_);
  return closed_;
}

std::size_t Semaphore::available() const {
  std::lock_guard lock(mutex_);
  return free_;
}

bool Semaphore::Acquire::poll(Context& context) noexcept {
  if (waiting()) return false;
  if (state_ != State::waiting) return true;
  std::lock_guard lock(semaphore_.mutex_);
  if (semaphore_.closed_) {
    state_ = State::closed;
  } else if (semaphore_.take(wanted_)) {
    state_ = State::granted;
  } else {
    semaphore_.waiting_.add(*this, context);
    return false;
  }
  return true;
}

Semaphore::Acquire::Output Semaphore::Acquire::take() {
  // Leaves closed behind, so that the destructor does not give back permits which now belong to
  // the Permit.
  if (std::exchange(state_, State::closed) != State::granted) return std::nullopt;
  return Permit(semaphore_, wanted_);
}

Semaphore::Acquire::~Acquire() {
  bool waited = waiting();
  leave();
  // Permits that came too late go on to the next in line. Those behind a wait that was given up may
  // want less, and have it now.
  if (state_ == State::granted) {
    semaphore_.add(wanted_);
  } else if (waited) {
    semaphore_.add(0);
  }
}

}  // namespace async
