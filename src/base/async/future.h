// Waiting, from below: what a thing must offer so that a task can wait for it.
//
// A future is polled. Each poll either finds the outcome ready, or leaves a Waiter where the event
// will be seen and answers false; the event then wakes the task, which polls again. Because nothing
// is handed over before the task runs, a future that is dropped half way (a select arm that lost, a
// task that was aborted) has taken nothing from anybody: its destructor withdraws the Waiter.
//
// Futures may be moved until they are polled for the first time, never after. From then on they
// belong to the task that polled them: no other may poll them, nor drop them while it lives. They
// may outlive it. They complete once, and are not polled again when the outcome has been taken.

#pragma once

#include <atomic>
#include <cassert>
#include <concepts>
#include <cstdint>
#include <mutex>
#include <type_traits>
#include <utility>

namespace async {

namespace detail {
class TaskCore;
class Chain;

// Keeps a spawned task's record alive, so that it can be woken after the lock under which it was
// found has been released.
class TaskRef {
 public:
  TaskRef() = default;
  explicit TaskRef(TaskCore* task) noexcept;
  TaskRef(TaskRef&& other) noexcept : task_(std::exchange(other.task_, nullptr)) {}
  TaskRef& operator=(TaskRef&& other) noexcept {
    std::swap(task_, other.task_);
    return *this;
  }
  ~TaskRef() {
    if (task_) release();
  }

  void wake() const noexcept;
  TaskCore* get() const { return task_; }

 private:
  void release() noexcept;
  TaskCore* task_ = nullptr;
};
}  // namespace detail

// One run of a task, handed down to every future that it polls.
class Context {
 public:
  explicit Context(detail::TaskCore& task, bool is_borrowed = false)
      : task_(task), is_borrowed_(is_borrowed) {}
  Context(const Context&) = delete;

  detail::TaskCore& task() const { return task_; }
  // Stores the task for whoever has to remember it. Only borrowed futures may outlive the task; the
  // others save the counting.
  void keep_task(detail::TaskRef& kept) const {
    if (is_borrowed_) kept = detail::TaskRef(&task_);
  }

 private:
  detail::TaskCore& task_;
  const bool is_borrowed_;
};

template <class F>
concept Future = requires(F future, Context& context) {
  typename F::Output;
  { future.poll(context) } noexcept -> std::same_as<bool>;
  { future.take() } -> std::same_as<typename F::Output>;
};

// A future that its owner keeps, polled in place.
template <Future F>
class BorrowedFuture {
 public:
  using Output = typename F::Output;
  explicit BorrowedFuture(F& future) : future_(future) {}
  bool poll(Context& context) noexcept {
    Context borrowed(context.task(), true);
    return future_.poll(borrowed);
  }
  Output take() { return future_.take(); }

 private:
  F& future_;
};

class WaitList;

// A future's place in a WaitList. Leaves the list by itself when the future is dropped.
class Waiter {
 public:
  Waiter() = default;
  Waiter(Waiter&& other) noexcept { assert(!other.waiting()); }
  ~Waiter() { leave(); }

  // Whether it stands in a list and nothing has woken it: the future need not look again.
  bool waiting() const { return list_.load(std::memory_order_acquire) != nullptr; }
  void leave() noexcept;

 private:
  friend class WaitList;
  std::atomic<WaitList*> list_ = nullptr;
  Waiter* previous_ = nullptr;
  Waiter* next_ = nullptr;
  detail::TaskCore* task_ = nullptr;
  detail::TaskRef kept_task_;
};

// The tasks that wait for one thing, first come first. Guarded by its owner's mutex, which every
// call but ~Waiter expects to be held. Must outlive its waiters.
class WaitList {
 public:
  explicit WaitList(std::mutex& mutex) : mutex_(mutex) {}
  WaitList(const WaitList&) = delete;

  bool empty() const { return first_ == nullptr; }
  Waiter* first() const { return first_; }
  void add(Waiter& waiter, Context& context);
  // Takes the first waiter out. Wake the task once the mutex is released.
  [[nodiscard]] detail::TaskRef pop();
  void wake_all();

 private:
  friend class Waiter;
  void remove(Waiter& waiter);

  std::mutex& mutex_;
  Waiter* first_ = nullptr;
  Waiter* last_ = nullptr;
};

}  // namespace async
