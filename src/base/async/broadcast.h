// Every value to every receiver. Nobody waits for a slow one: it misses the oldest values, and is
// told how many. Values are kept only for receivers that have not taken them.

#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <expected>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "async/future.h"

namespace async {

// Why a broadcast receiver got no value.
struct BroadcastGap {
  std::uint64_t missed = 0;  // 0: no sender is left, and nothing more will come
};

namespace detail {
template <class T>
struct Broadcast {
  explicit Broadcast(std::size_t limit) : capacity(limit) { assert(limit > 0); }

  struct Kept {
    T value;
    std::size_t awaited_by;  // receivers
  };
  // Removes the values that nobody awaits any more, for the caller to destroy without the lock.
  std::vector<Kept> take_finished_locked() {
    std::vector<Kept> finished;
    for (; !recent.empty() && recent.front().awaited_by == 0; recent.pop_front())
      finished.push_back(std::move(recent.front()));
    return finished;
  }

  const std::size_t capacity;
  std::mutex mutex;
  std::deque<Kept> recent;
  std::uint64_t sent = 0;  // in all; `recent` holds the last of them
  std::size_t senders = 0;
  std::size_t receivers = 0;
  WaitList receiving{mutex};
};
}  // namespace detail

template <class T>
class BroadcastReceiver {
 public:
  BroadcastReceiver(BroadcastReceiver&&) noexcept = default;
  BroadcastReceiver& operator=(BroadcastReceiver other) noexcept {
    std::swap(shared_, other.shared_);
    std::swap(next_, other.next_);
    return *this;
  }
  ~BroadcastReceiver() {
    if (!shared_) return;
    std::vector<typename detail::Broadcast<T>::Kept> finished;
    std::lock_guard lock(shared_->mutex);
    --shared_->receivers;
    auto& recent = shared_->recent;
    for (auto left = std::min<std::uint64_t>(recent.size(), shared_->sent - next_); left > 0;
         --left)
      --recent[recent.size() - left].awaited_by;
    finished = shared_->take_finished_locked();
  }

  class [[nodiscard]] Receive {
   public:
    using Output = std::expected<T, BroadcastGap>;
    explicit Receive(BroadcastReceiver& receiver) : receiver_(receiver) {}
    bool poll(Context& context) noexcept {
      if (waiter_.waiting()) return false;
      auto& shared = *receiver_.shared_;
      std::lock_guard lock(shared.mutex);
      if (receiver_.next_ != shared.sent || shared.senders == 0) return true;
      shared.receiving.add(waiter_, context);
      return false;
    }
    Output take() {
      auto& shared = *receiver_.shared_;
      std::vector<typename detail::Broadcast<T>::Kept> finished;
      std::lock_guard lock(shared.mutex);
      auto& next = receiver_.next_;
      if (next == shared.sent) return std::unexpected(BroadcastGap{});
      std::uint64_t oldest = shared.sent - shared.recent.size();
      if (next < oldest) return std::unexpected(BroadcastGap{oldest - std::exchange(next, oldest)});
      auto& kept = shared.recent[next++ - oldest];
      T value = --kept.awaited_by == 0 ? std::move(kept.value) : kept.value;
      finished = shared.take_finished_locked();
      return value;
    }

   private:
    BroadcastReceiver& receiver_;
    Waiter waiter_;
  };

  Receive receive() { return Receive(*this); }

 private:
  template <class>
  friend class BroadcastSender;
  // The caller holds the lock.
  explicit BroadcastReceiver(std::shared_ptr<detail::Broadcast<T>> shared)
      : shared_(std::move(shared)), next_(shared_->sent) {
    ++shared_->receivers;
  }

  std::shared_ptr<detail::Broadcast<T>> shared_;
  std::uint64_t next_;
};

template <class T>
class BroadcastSender {
 public:
  explicit BroadcastSender(std::size_t capacity)
      : BroadcastSender(std::make_shared<detail::Broadcast<T>>(capacity)) {}
  BroadcastSender(const BroadcastSender& other) : BroadcastSender(other.shared_) {}
  BroadcastSender(BroadcastSender&&) noexcept = default;
  BroadcastSender& operator=(BroadcastSender other) noexcept {
    std::swap(shared_, other.shared_);
    return *this;
  }
  ~BroadcastSender() {
    if (!shared_) return;
    std::lock_guard lock(shared_->mutex);
    if (--shared_->senders == 0) shared_->receiving.wake_all();
  }

  void send(T value) const {
    std::optional<typename detail::Broadcast<T>::Kept> oldest;  // destroyed without the lock
    std::lock_guard lock(shared_->mutex);
    ++shared_->sent;
    if (shared_->receivers == 0) return;
    if (shared_->recent.size() == shared_->capacity) {
      oldest.emplace(std::move(shared_->recent.front()));
      shared_->recent.pop_front();
    }
    shared_->recent.push_back({std::move(value), shared_->receivers});
    shared_->receiving.wake_all();
  }
  // A receiver of what is sent from now on.
  BroadcastReceiver<T> subscribe() const {
    std::lock_guard lock(shared_->mutex);
    return BroadcastReceiver<T>(shared_);
  }

 private:
  explicit BroadcastSender(std::shared_ptr<detail::Broadcast<T>> shared)
      : shared_(std::move(shared)) {
    std::lock_guard lock(shared_->mutex);
    ++shared_->senders;
  }

  std::shared_ptr<detail::Broadcast<T>> shared_;
};

}  // namespace async
