// Every value to every receiver. Nobody waits for a slow one: it misses the oldest values, and is
// told how many.

#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <expected>
#include <memory>
#include <optional>
#include <utility>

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
  const std::size_t capacity;
  std::mutex mutex;
  std::deque<T> recent;
  std::uint64_t sent = 0;  // in all; `recent` holds the last of them
  std::size_t senders = 0;
  WaitList receiving{mutex};
};
}  // namespace detail

template <class T>
class BroadcastReceiver {
 public:
  BroadcastReceiver(std::shared_ptr<detail::Broadcast<T>> shared, std::uint64_t next)
      : shared_(std::move(shared)), next_(next) {}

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
      std::lock_guard lock(shared.mutex);
      auto& next = receiver_.next_;
      if (next == shared.sent) return std::unexpected(BroadcastGap{});
      std::uint64_t oldest = shared.sent - shared.recent.size();
      if (next < oldest) return std::unexpected(BroadcastGap{oldest - std::exchange(next, oldest)});
      return shared.recent[next++ - oldest];
    }

   private:
    BroadcastReceiver& receiver_;
    Waiter waiter_;
  };

  Receive receive() { return Receive(*this); }

 private:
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
    std::optional<T> oldest;  // destroyed without the lock
    std::lock_guard lock(shared_->mutex);
    if (shared_->recent.size() == shared_->capacity) {
      oldest.emplace(std::move(shared_->recent.front()));
      shared_->recent.pop_front();
    }
    shared_->recent.push_back(std::move(value));
    ++shared_->sent;
    shared_->receiving.wake_all();
  }
  // A receiver of what is sent from now on.
  BroadcastReceiver<T> subscribe() const {
    std::lock_guard lock(shared_->mutex);
    return {shared_, shared_->sent};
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
