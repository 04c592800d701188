// Tells events to all who follow them at the time. Nothing is kept for later followers. An event
// that a follower brings about is told when all have heard the present one.

#pragma once

#include <deque>
#include <memory>
#include <variant>

#include "state/followers.h"

namespace state {

// An event without a value is told as `events.tell()`, to functions that take nothing.
template <class T = void>
class Events {
 public:
  Events() = default;
  Events(const Events&) = delete;

  void tell(T event) {
    auto shared = shared_;  // a follower may destroy this object
    shared->waiting.push_back({std::move(event), ++shared->count});
    if (std::exchange(shared->is_telling, true)) return;
    while (!shared->waiting.empty()) {
      auto [next, number] = std::move(shared->waiting.front());
      shared->waiting.pop_front();
      shared->followers.tell(next, number);
    }
    shared->is_telling = false;
  }
  Following follow(std::function<void(const T&)> told) const {
    auto id = shared_->followers.add(std::move(told), shared_->count);
    return {std::shared_ptr<detail::FollowerList>(shared_, &shared_->followers), id};
  }

 private:
  struct Shared {
    std::deque<std::pair<T, std::uint64_t>> waiting;
    bool is_telling = false;
    std::uint64_t count = 0;
    detail::Followers<T> followers;
  };
  std::shared_ptr<Shared> shared_ = std::make_shared<Shared>();
};

template <>
class Events<void> {
 public:
  void tell() { events_.tell({}); }
  Following follow(std::function<void()> told) const {
    return events_.follow([told = std::move(told)](std::monostate) { told(); });
  }

 private:
  Events<std::monostate> events_;
};

}  // namespace state
