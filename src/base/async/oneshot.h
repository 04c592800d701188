// One value from one task to another, as the reply to a request.
//
//   auto [sender, receiver] = oneshot<Answer>();
//   requests_.send({question, std::move(sender)});
//   std::optional<Answer> answer = co_await receiver.receive();   // empty: nobody will answer

#pragma once

#include <memory>
#include <optional>
#include <utility>

#include "async/future.h"

namespace async {

namespace detail {
// State that both ends share; the mutex guards every other field. sender_gone means that nothing
// more will be sent, so a successful send() sets it too, and the value may be present or empty by
// then.
template <class T>
struct Oneshot {
  std::mutex mutex;
  std::optional<T> value;
  bool sender_gone = false;
  bool receiver_gone = false;
  WaitList receiving{mutex};
  WaitList awaiting_close{mutex};
};
}  // namespace detail

template <class T>
class OneshotSender {
 public:
  explicit OneshotSender(std::shared_ptr<detail::Oneshot<T>> shared) : shared_(std::move(shared)) {}
  OneshotSender(OneshotSender&&) noexcept = default;
  // The parameter leaves with the old state after the swap, and its destructor reports that end as
  // gone.
  OneshotSender& operator=(OneshotSender other) noexcept {
    std::swap(shared_, other.shared_);
    return *this;
  }
  ~OneshotSender() {
    // Null after a move: an end that was moved from must not report itself as gone.
    if (!shared_) return;
    // Released when the body ends, before shared_ is destroyed and perhaps frees this mutex.
    std::lock_guard lock(shared_->mutex);
    shared_->sender_gone = true;
    shared_->receiving.wake_all();
  }

  // False when the receiver has gone. A second call changes nothing.
  bool send(T value) {
    std::lock_guard lock(shared_->mutex);
    if (shared_->receiver_gone || shared_->sender_gone) return false;
    shared_->value.emplace(std::move(value));
    shared_->sender_gone = true;
    shared_->receiving.wake_all();
    return true;
  }

  class [[nodiscard]] Closed {
   public:
    using Output = void;
    explicit Closed(detail::Oneshot<T>& shared) : shared_(shared) {}
    bool poll(Context& context) noexcept {
      if (waiter_.waiting()) return false;
      std::lock_guard lock(shared_.mutex);
      // Checked and listed under one lock, so the receiver cannot go unnoticed between the two
      // steps and leave this waiter asleep.
      if (!shared_.receiver_gone) shared_.awaiting_close.add(waiter_, context);
      return shared_.receiver_gone;
    }
    void take() {}

   private:
    detail::Oneshot<T>& shared_;
    Waiter waiter_;
  };

  // Completes when the receiver has gone, and the value is no longer wanted.
  Closed closed() { return Closed(*shared_); }
  bool is_closed() const {
    std::lock_guard lock(shared_->mutex);
    return shared_->receiver_gone;
  }

 private:
  std::shared_ptr<detail::Oneshot<T>> shared_;
};

template <class T>
class OneshotReceiver {
 public:
  explicit OneshotReceiver(std::shared_ptr<detail::Oneshot<T>> shared)
      : shared_(std::move(shared)) {}
  OneshotReceiver(OneshotReceiver&&) noexcept = default;
  OneshotReceiver& operator=(OneshotReceiver other) noexcept {
    std::swap(shared_, other.shared_);
    return *this;
  }
  ~OneshotReceiver() {
    if (!shared_) return;
    // It has to be declared before the lock: locals are destroyed in reverse order, so the mutex
    // is released before T's destructor runs.
    std::optional<T> unread;  // destroyed without the lock
    std::lock_guard lock(shared_->mutex);
    unread.swap(shared_->value);
    shared_->receiver_gone = true;
    shared_->awaiting_close.wake_all();
  }

  class [[nodiscard]] Receive {
   public:
    using Output = std::optional<T>;
    explicit Receive(detail::Oneshot<T>& shared) : shared_(shared) {}
    bool poll(Context& context) noexcept {
      if (waiter_.waiting()) return false;
      std::lock_guard lock(shared_.mutex);
      if (!shared_.sender_gone) shared_.receiving.add(waiter_, context);
      return shared_.sender_gone;
    }
    // Moves the value out and leaves nothing behind, so a second call gives an empty optional, as
    // does a sender that went without sending.
    Output take() {
      std::lock_guard lock(shared_.mutex);
      return std::exchange(shared_.value, std::nullopt);
    }

   private:
    // A plain reference, which keeps nothing alive: one of the ends must hold the state for as
    // long as this future is used.
    detail::Oneshot<T>& shared_;
    Waiter waiter_;
  };

  Receive receive() { return Receive(*shared_); }
  // Skips poll(), so an empty result can mean "not yet" as well as "never".
  std::optional<T> try_receive() { return Receive(*shared_).take(); }

 private:
  std::shared_ptr<detail::Oneshot<T>> shared_;
};

template <class T>
struct OneshotChannel {
  OneshotSender<T> sender;
  OneshotReceiver<T> receiver;
};

template <class T>
OneshotChannel<T> oneshot() {
  auto shared = std::make_shared<detail::Oneshot<T>>();
  return {OneshotSender<T>(shared), OneshotReceiver<T>(shared)};
}

}  // namespace async
