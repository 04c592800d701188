#pragma once

#include <mutex>
#include <vector>

#include "async/notify.h"
#include "http2/engine.h"

namespace http2 {

// The engine of a connection, as its driver and the tasks of its streams share it.
class SharedEngine {
 public:
  explicit SharedEngine(const Config& config) : engine_(config, async::now()) {}

  // The engine, for as long as this lives. Tasks are woken when it goes: one that was woken
  // earlier would only queue up at the lock.
  class [[nodiscard]] Access {
   public:
    Access(const Access&) = delete;
    ~Access();
    Engine* operator->() const { return &shared_.engine_; }

   private:
    friend class SharedEngine;
    Access(SharedEngine& shared, bool wakes_driver);

    SharedEngine& shared_;
    const bool wakes_driver_;
  };
  // Afterwards the driver is woken, if there is work for it.
  Access lock() { return {*this, true}; }
  Access lock_as_driver() { return {*this, false}; }

  // A list that the lock guards, and the waking of its tasks while that is held.
  async::WaitList wait_list() { return async::WaitList(mutex_); }
  void wake_locked(async::WaitList& list);

 private:
  std::mutex mutex_;
  Engine engine_;
  std::vector<async::detail::TaskRef> to_wake_;

 public:  // after the mutex, which `waiting_for_end` takes when it is made
  async::Notify work;
  // Under the lock: the engine is closed and its last words are out.
  bool has_ended = false;
  async::WaitList waiting_for_end = wait_list();
};

}  // namespace http2
