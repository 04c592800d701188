// A queue from many tasks (or threads) to one.
//
//   auto [sender, receiver] = channel<Command>(8);            // full: senders wait
//   auto [sender, receiver] = unbounded_channel<Command>();
//
//   co_await sender.send(command);                            // false: the receiver has gone
//   while (auto command = co_await receiver.receive()) ...    // empty: no sender is left
//
// Senders are copied freely; the channel ends with the last one. A send or receive that is dropped
// while it waits has sent or taken nothing.

#pragma once

#include <cstddef>
#include <deque>
#include <memory>
#include <optional>
#include <utility>

#include "async/semaphore.h"

namespace async {

enum class TrySend { sent, full, closed };

namespace detail {

template <class T>
struct Channel {
  explicit Channel(std::size_t capacity) : bounded(capacity != unbounded), slots(capacity) {}
  static constexpr std::size_t unbounded = 0;

  std::mutex mutex;
  std::deque<T> queue;
  std::size_t senders = 0;
  bool closed = false;  // by the receiver
  WaitList receiving{mutex};
  WaitList awaiting_close{mutex};
  const bool bounded;
  Semaphore slots;  // free places, when bounded

  // The caller has a slot. Leaves the value alone when it fails.
  bool push(T&& value) {
    TaskRef receiver;
    {
      std::lock_guard lock(mutex);
      if (closed) return false;
      queue.push_back(std::move(value));
      receiver = receiving.pop();
    }
    receiver.wake();
    return true;
  }
  std::optional<T> pop() {
    std::optional<T> value;
    {
      std::lock_guard lock(mutex);
      if (queue.empty()) return value;
      value.emplace(std::move(queue.front()));
      queue.pop_front();
    }
    if (bounded) slots.add(1);
    return value;
  }
  void close() {
    slots.close();
    std::lock_guard lock(mutex);
    closed = true;
    receiving.wake_all();
    awaiting_close.wake_all();
  }
};

// The base of both kinds of senders. Its count of them keeps the channel open.
template <class T>
class SenderBase {
 public:
  explicit SenderBase(std::shared_ptr<Channel<T>> channel) : channel_(std::move(channel)) {
    std::lock_guard lock(channel_->mutex);
    ++channel_->senders;
  }
  SenderBase(const SenderBase& other) : SenderBase(other.channel_) {}
  SenderBase(SenderBase&& other) noexcept = default;
  SenderBase& operator=(SenderBase other) noexcept {
    std::swap(channel_, other.channel_);
    return *this;
  }
  ~SenderBase() {
    if (!channel_) return;
    std::lock_guard lock(channel_->mutex);
    if (--channel_->senders == 0) channel_->receiving.wake_all();
  }

  class [[nodiscard]] Closed {
   public:
    using Output = void;
    explicit Closed(Channel<T>& channel) : channel_(channel) {}
    bool poll(Context& context) noexcept {
      if (waiter_.waiting()) return false;
      std::lock_guard lock(channel_.mutex);
      if (!channel_.closed) channel_.awaiting_close.add(waiter_, context);
      return channel_.closed;
    }
    void take() {}

   private:
    Channel<T>& channel_;
    Waiter waiter_;
  };

  // Completes when the receiver has gone.
  Closed closed() const { return Closed(*channel_); }
  bool is_closed() const {
    std::lock_guard lock(channel_->mutex);
    return channel_->closed;
  }

 protected:
  std::shared_ptr<Channel<T>> channel_;
};

}  // namespace detail

// A place in a bounded channel, kept for one value.
template <class T>
class [[nodiscard]] Slot {
 public:
  Slot(std::shared_ptr<detail::Channel<T>> channel, Semaphore::Permit permit)
      : channel_(std::move(channel)), permit_(std::move(permit)) {}
  Slot(Slot&&) noexcept = default;
  Slot& operator=(Slot other) noexcept {
    std::swap(channel_, other.channel_);
    std::swap(permit_, other.permit_);
    return *this;
  }

  bool send(T value) && {
    if (!channel_->push(std::move(value))) return false;
    std::move(permit_).forget();  // the receiver gives it back
    return true;
  }

 private:
  std::shared_ptr<detail::Channel<T>> channel_;
  Semaphore::Permit permit_;
};

template <class T>
class Sender : public detail::SenderBase<T> {
 public:
  using detail::SenderBase<T>::SenderBase;

  class [[nodiscard]] Reserve {
   public:
    using Output = std::optional<Slot<T>>;
    explicit Reserve(std::shared_ptr<detail::Channel<T>> channel)
        : channel_(std::move(channel)), acquire_(channel_->slots, 1) {}
    bool poll(Context& context) noexcept { return acquire_.poll(context); }
    Output take() {
      auto permit = acquire_.take();
      if (!permit) return std::nullopt;
      return Slot<T>(std::move(channel_), std::move(*permit));
    }

   private:
    std::shared_ptr<detail::Channel<T>> channel_;
    Semaphore::Acquire acquire_;
  };

  class [[nodiscard]] Send {
   public:
    using Output = bool;
    Send(std::shared_ptr<detail::Channel<T>> channel, T value)
        : reserve_(std::move(channel)), value_(std::move(value)) {}
    bool poll(Context& context) noexcept { return reserve_.poll(context); }
    bool take() {
      auto slot = reserve_.take();
      return slot && std::move(*slot).send(std::move(value_));
    }

   private:
    Reserve reserve_;
    T value_;
  };

  // Waits for a free place. False when the receiver has gone.
  Send send(T value) const { return Send(this->channel_, std::move(value)); }
  // Takes the value only when it is sent.
  TrySend try_send(T&& value) const {
    auto permit = this->channel_->slots.try_acquire();
    if (!permit) return this->channel_->slots.closed() ? TrySend::closed : TrySend::full;
    if (!this->channel_->push(std::move(value))) return TrySend::closed;
    std::move(*permit).forget();
    return TrySend::sent;
  }
  TrySend try_send(const T& value) const { return try_send(T(value)); }
  // Empty when the receiver has gone.
  Reserve reserve() const { return Reserve(this->channel_); }
};

template <class T>
class UnboundedSender : public detail::SenderBase<T> {
 public:
  using detail::SenderBase<T>::SenderBase;
  // Never waits. False when the receiver has gone.
  bool send(T value) const { return this->channel_->push(std::move(value)); }
};

template <class T>
class Receiver {
 public:
  explicit Receiver(std::shared_ptr<detail::Channel<T>> channel) : channel_(std::move(channel)) {}
  Receiver(Receiver&&) noexcept = default;
  Receiver& operator=(Receiver other) noexcept {
    std::swap(channel_, other.channel_);
    return *this;
  }
  ~Receiver() {
    if (!channel_) return;
    channel_->close();
    std::deque<T> unread;  // destroyed without the lock
    std::lock_guard lock(channel_->mutex);
    unread.swap(channel_->queue);
  }

  class [[nodiscard]] Receive {
   public:
    using Output = std::optional<T>;
    explicit Receive(detail::Channel<T>& channel) : channel_(channel) {}
    bool poll(Context& context) noexcept {
      if (waiter_.waiting()) return false;
      std::lock_guard lock(channel_.mutex);
      if (!channel_.queue.empty() || channel_.senders == 0 || channel_.closed) return true;
      channel_.receiving.add(waiter_, context);
      return false;
    }
    // There is one receiver, so what poll() saw is still there.
    Output take() { return channel_.pop(); }

   private:
    detail::Channel<T>& channel_;
    Waiter waiter_;
  };

  // Completes with the next value, or empty when there is none and no sender is left.
  Receive receive() { return Receive(*channel_); }
  std::optional<T> try_receive() { return channel_->pop(); }
  // Refuses further values; those already sent can still be received.
  void close() { channel_->close(); }
  std::size_t size() const {
    std::lock_guard lock(channel_->mutex);
    return channel_->queue.size();
  }

 private:
  std::shared_ptr<detail::Channel<T>> channel_;
};

template <class T>
struct Channel {
  Sender<T> sender;
  Receiver<T> receiver;
};
template <class T>
struct UnboundedChannel {
  UnboundedSender<T> sender;
  Receiver<T> receiver;
};

// A channel that holds up to `capacity` values.
template <class T>
Channel<T> channel(std::size_t capacity) {
  assert(capacity > 0);
  auto shared = std::make_shared<detail::Channel<T>>(capacity);
  return {Sender<T>(shared), Receiver<T>(shared)};
}
template <class T>
UnboundedChannel<T> unbounded_channel() {
  auto shared = std::make_shared<detail::Channel<T>>(detail::Channel<T>::unbounded);
  return {UnboundedSender<T>(shared), Receiver<T>(shared)};
}

}  // namespace async
