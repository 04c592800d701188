// One value that many tasks follow. Each sees the latest, not every one.
//
//   auto [sender, receiver] = watch(settings);
//   sender.send(changed);
//   while (co_await receiver.changed()) apply(receiver.latest());   // ends with the sender
//
// Large values travel as std::shared_ptr<const T>.

#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <type_traits>
#include <utility>

#include "async/future.h"

namespace async {

namespace detail {
template <class T>
struct Watched {
  explicit Watched(T initial) : value(std::move(initial)) {}
  std::mutex mutex;
  T value;
  std::uint64_t version = 0;
  bool sender_gone = false;
  WaitList following{mutex};
};
}  // namespace detail

// Each receiver remembers which version it has seen; copies start from there on their own.
template <class T>
class WatchReceiver {
 public:
  WatchReceiver(std::shared_ptr<detail::Watched<T>> shared, std::uint64_t seen)
      : shared_(std::move(shared)), seen_(seen) {}

  // The current value. latest() counts it as seen, value() does not.
  T value() const {
    std::lock_guard lock(shared_->mutex);
    return shared_->value;
  }
  T latest() {
    std::lock_guard lock(shared_->mutex);
    seen_ = shared_->version;
    return shared_->value;
  }
  // Calls `function` with the value under the channel's lock, without a copy.
  template <class F>
  auto read(F function) const {
    std::lock_guard lock(shared_->mutex);
    return function(std::as_const(shared_->value));
  }

  class [[nodiscard]] Changed {
   public:
    using Output = bool;
    explicit Changed(WatchReceiver& receiver) : receiver_(receiver) {}
    bool poll(Context& context) noexcept {
      if (waiter_.waiting()) return false;
      auto& shared = *receiver_.shared_;
      std::lock_guard lock(shared.mutex);
      if (shared.version != receiver_.seen_ || shared.sender_gone) return true;
      shared.following.add(waiter_, context);
      return false;
    }
    bool take() {
      std::lock_guard lock(receiver_.shared_->mutex);
      return std::exchange(receiver_.seen_, receiver_.shared_->version) !=
             receiver_.shared_->version;
    }

   private:
    WatchReceiver& receiver_;
    Waiter waiter_;
  };

  template <class Predicate>
  class [[nodiscard]] WaitFor {
   public:
    using Output = std::optional<T>;
    WaitFor(WatchReceiver& receiver, Predicate wanted)
        : receiver_(receiver), wanted_(std::move(wanted)) {}
    bool poll(Context& context) noexcept {
      if (waiter_.waiting()) return false;
      auto& shared = *receiver_.shared_;
      std::lock_guard lock(shared.mutex);
      if (wanted_(std::as_const(shared.value))) {
        found_ = shared.value;
      } else if (!shared.sender_gone) {
        shared.following.add(waiter_, context);
        return false;
      }
      receiver_.seen_ = shared.version;
      return true;
    }
    Output take() { return std::move(found_); }

   private:
    WatchReceiver& receiver_;
    Predicate wanted_;
    Output found_;
    Waiter waiter_;
  };

  // Completes with true when there is a value that was not seen, and counts it as seen; with false
  // when there is none and the sender has gone. A loop needs a receiver that it keeps: each new one
  // would find the same value unseen.
  Changed changed() & { return Changed(*this); }
  bool has_changed() const {
    std::lock_guard lock(shared_->mutex);
    return shared_->version != seen_;
  }
  // Completes with the first value, the current one included, of which `wanted` is true; empty when
  // the sender has gone without sending one. `wanted` is called under the channel's lock.
  template <class Predicate>
  WaitFor<Predicate> wait_for(Predicate wanted) {
    return WaitFor<Predicate>(*this, std::move(wanted));
  }

 private:
  std::shared_ptr<detail::Watched<T>> shared_;
  std::uint64_t seen_;
};

template <class T>
class WatchSender {
 public:
  explicit WatchSender(std::shared_ptr<detail::Watched<T>> shared) : shared_(std::move(shared)) {}
  explicit WatchSender(T initial)
      : shared_(std::make_shared<detail::Watched<T>>(std::move(initial))) {}
  WatchSender(WatchSender&&) noexcept = default;
  WatchSender& operator=(WatchSender other) noexcept {
    std::swap(shared_, other.shared_);
    return *this;
  }
  ~WatchSender() {
    if (!shared_) return;
    std::lock_guard lock(shared_->mutex);
    shared_->sender_gone = true;
    shared_->following.wake_all();
  }

  void send(T value) {
    modify([&](T& current) { std::swap(current, value); });
  }
  // Changes the value in place, under the lock. Nobody is told when the function returns false.
  template <class F>
  void modify(F function) {
    std::lock_guard lock(shared_->mutex);
    if constexpr (std::is_same_v<std::invoke_result_t<F, T&>, bool>) {
      if (!function(shared_->value)) return;
    } else {
      function(shared_->value);
    }
    ++shared_->version;
    shared_->following.wake_all();
  }

  T value() const {
    std::lock_guard lock(shared_->mutex);
    return shared_->value;
  }
  // Calls `function` with the value under the channel's lock, without a copy.
  template <class F>
  auto read(F function) const {
    std::lock_guard lock(shared_->mutex);
    return function(std::as_const(shared_->value));
  }
  // A receiver that has seen the current value.
  WatchReceiver<T> subscribe() const {
    std::lock_guard lock(shared_->mutex);
    return {shared_, shared_->version};
  }

 private:
  std::shared_ptr<detail::Watched<T>> shared_;
};

template <class T>
struct WatchChannel {
  WatchSender<T> sender;
  WatchReceiver<T> receiver;
};

template <class T>
WatchChannel<T> watch(T initial) {
  WatchSender<T> sender(std::move(initial));
  auto receiver = sender.subscribe();
  return {std::move(sender), std::move(receiver)};
}

}  // namespace async
