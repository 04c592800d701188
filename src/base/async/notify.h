// A signal without a value.

#pragma once

#include "async/future.h"

namespace async {

// notify_one() wakes one waiting task. When none waits, the next one to wait goes on at once; any
// number of signals that nobody waited for count as one.
class Notify {
 public:
  class [[nodiscard]] Notified : Waiter {
   public:
    using Output = void;
    explicit Notified(Notify& notify) : notify_(notify) {}
    Notified(Notified&&) noexcept = default;
    ~Notified();

    bool poll(Context& context) noexcept;
    void take() { signal_ = Signal::none; }

   private:
    friend class Notify;
    enum class Signal { none, one, all };
    Notify& notify_;
    Signal signal_ = Signal::none;  // guarded by the mutex while the waiter is listed
  };

  Notified notified() { return Notified(*this); }

  void notify_one();
  // Wakes the tasks that wait now, and leaves nothing for later ones.
  void notify_waiting();

 private:
  std::mutex mutex_;
  bool pending_ = false;
  WaitList waiting_{mutex_};
};

}  // namespace async
