/*
 * Passes a signal to a listed waiter, or keeps it in the pending flag, which the next poll takes
 * without waiting. A destroyed waiter passes its unused single signal on.
 */
#include "async/notify.h"

#include <utility>

namespace async {

void Notify::notify_one() {
  std::lock_guard lock(mutex_);
  if (waiting_.empty()) {
    pending_ = true;
    return;
  }
  // Written while the waiter is still listed, because poll() reads signal_ without the lock once
  // waiting() is false.
  static_cast<Notified&>(*waiting_.first()).signal_ = Notified::Signal::one;
  waiting_.pop().wake();
}

void Notify::notify_waiting() {
  std::lock_guard lock(mutex_);
  while (!waiting_.empty()) {
    static_cast<Notified&>(*waiting_.first()).signal_ = Notified::Signal::all;
    waiting_.pop().wake();
  }
}

bool Notify::Notified::poll(Context& context) noexcept {
  if (waiting()) return false;
  if (signal_ != Signal::none) return true;
  std::lock_guard lock(notify_.mutex_);
  if (std::exchange(notify_.pending_, false)) {
    signal_ = Signal::one;
    return true;
  }
  notify_.waiting_.add(*this, context);
  return false;
}

Notify::Notified::~Notified() {
  leave();
  // A signal that came too late for this one is somebody else's.
  if (signal_ == Signal::one) notify_.notify_one();
}

}  // namespace async
