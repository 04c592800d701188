#include "async/future.h"

#include "async/task_core.h"

namespace async {

namespace detail {

TaskRef::TaskRef(TaskCore* task) noexcept : task_(task) {
  if (task_) task_->acquire();
}

void TaskRef::release() noexcept { task_->release(); }

void TaskRef::wake() const noexcept {
  if (task_) task_->wake();
}

}  // namespace detail

void Waiter::leave() noexcept {
  WaitList* list = list_.load(std::memory_order_acquire);
  if (!list) return;
  std::lock_guard lock(list->mutex_);
  // The waiter may have been woken while we waited for the lock.
  if (list_.load(std::memory_order_relaxed)) list->remove(*this);
}

void WaitList::add(Waiter& waiter, Context& context) {
  waiter.task_ = &context.task();
  context.keep_task(waiter.kept_task_);
  waiter.previous_ = last_;
  waiter.next_ = nullptr;
  (last_ ? last_->next_ : first_) = &waiter;
  last_ = &waiter;
  waiter.list_.store(this, std::memory_order_release);
}

void WaitList::remove(Waiter& waiter) {
  (waiter.previous_ ? waiter.previous_->next_ : first_) = waiter.next_;
  (waiter.next_ ? waiter.next_->previous_ : last_) = waiter.previous_;
  // From here on the waiter's owner may destroy it without taking the lock.
  waiter.list_.store(nullptr, std::memory_order_release);
}

detail::TaskRef WaitList::pop() {
  if (!first_) return {};
  detail::TaskRef task(first_->task_);
  remove(*first_);
  return task;
}

void WaitList::wake_all() {
  while (first_) pop().wake();
}

}  // namespace async
