// Locks that may be held across a wait. For data that is only touched between two waits, a plain
// std::mutex is faster and simpler.

#pragma once

#include <utility>

#include "async/semaphore.h"

namespace async {

namespace detail {

// Completes with access to a value once its permits are there.
template <class Access>
class [[nodiscard]] Lock {
 public:
  using Output = Access;
  Lock(Semaphore& semaphore, std::size_t permits, typename Access::Value& value)
      : acquire_(semaphore, permits), value_(value) {}
  bool poll(Context& context) noexcept { return acquire_.poll(context); }
  Access take() { return Access(value_, *acquire_.take()); }

 private:
  Semaphore::Acquire acquire_;
  typename Access::Value& value_;
};

}  // namespace detail

// The value, for as long as the lock is held.
template <class T>
class [[nodiscard]] Locked {
 public:
  using Value = T;
  Locked(T& value, Semaphore::Permit permit) : value_(&value), permit_(std::move(permit)) {}
  T& operator*() const { return *value_; }
  T* operator->() const { return value_; }

 private:
  T* value_;
  Semaphore::Permit permit_;
};

// auto table = co_await table_.lock();
// table->insert(...);
template <class T>
class Mutex {
 public:
  template <class... Arguments>
  explicit Mutex(Arguments&&... arguments) : value_(std::forward<Arguments>(arguments)...) {}

  detail::Lock<Locked<T>> lock() { return {free_, 1, value_}; }

 private:
  Semaphore free_{1};
  T value_;
};

// Many readers or one writer; a writer that waits holds up the readers behind it.
template <class T>
class RwLock {
 public:
  template <class... Arguments>
  explicit RwLock(Arguments&&... arguments) : value_(std::forward<Arguments>(arguments)...) {}

  detail::Lock<Locked<const T>> read() { return {free_, 1, value_}; }
  detail::Lock<Locked<T>> write() { return {free_, most_readers, value_}; }

 private:
  static constexpr std::size_t most_readers = 1 << 20;
  Semaphore free_{most_readers};
  T value_;
};

}  // namespace async
