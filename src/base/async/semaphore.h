// Permits that tasks take and give back, first come first served.
//
//   auto permit = co_await uploads.acquire();   // one of four at a time; given back by ~Permit

#pragma once

#include <cstddef>
#include <limits>
#include <optional>
#include <utility>

#include "async/future.h"

namespace async {

class Semaphore {
 public:
  explicit Semaphore(std::size_t permits) : free_(permits) {}

  // Permits that were taken; gives them back when it goes.
  class [[nodiscard]] Permit {
   public:
    Permit(Semaphore& semaphore, std::size_t count) : semaphore_(&semaphore), count_(count) {}
    Permit(Permit&& other) noexcept
        : semaphore_(std::exchange(other.semaphore_, nullptr)), count_(other.count_) {}
    Permit& operator=(Permit other) noexcept {
      std::swap(semaphore_, other.semaphore_);
      std::swap(count_, other.count_);
      return *this;
    }
    ~Permit() {
      if (semaphore_) semaphore_->add(count_);
    }
    // Keeps the permits from ever coming back, unless somebody add()s them.
    void forget() && { semaphore_ = nullptr; }

   private:
    Semaphore* semaphore_;
    std::size_t count_;
  };

  // Empty when the semaphore was closed.
  class [[nodiscard]] Acquire : Waiter {
   public:
    using Output = std::optional<Permit>;
    Acquire(Semaphore& semaphore, std::size_t count) : semaphore_(semaphore), wanted_(count) {}
    Acquire(Acquire&&) noexcept = default;
    ~Acquire();

    bool poll(Context& context) noexcept;
    Output take();

   private:
    friend class Semaphore;
    enum class State { waiting, granted, closed };
    Semaphore& semaphore_;
    std::size_t wanted_;
    State state_ = State::waiting;  // guarded by the semaphore's mutex while the waiter is listed
  };

  Acquire acquire(std::size_t count = 1) { return {*this, count}; }
  // Takes permits that are free now. Those who wait for theirs come first.
  std::optional<Permit> try_acquire(std::size_t count = 1);

  void add(std::size_t count);
  // Ends every wait, now and later, without permits.
  void close();
  bool closed() const;
  std::size_t available() const;

 private:
  bool take(std::size_t count);

  mutable std::mutex mutex_;
  std::size_t free_;
  bool closed_ = false;
  WaitList waiting_{mutex_};
};

}  // namespace async
