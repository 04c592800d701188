// A value that one part of the app sets, and that others follow to show it or to act on it.
//
//   State<int> count;
//   auto following = count.follow([&](int now) { label.show(now); });   // at once, then when it changes
//   count.set(3);
//
// Followers are called before set() returns, on the same thread: they see each value, except those
// that another follower replaced meanwhile.

#pragma once

#include <concepts>
#include <memory>
#include <utility>

#include "state/followers.h"

namespace state {

template <std::equality_comparable T>
class State {
 public:
  State() : State(T()) {}
  explicit State(T initial) : shared_(std::make_shared<Shared>(std::move(initial))) {}
  State(const State&) = delete;

  const T& value() const { return shared_->value; }
  const T& operator*() const { return value(); }
  const T* operator->() const { return &value(); }

  // Nobody is told of a value that equals the present one.
  void set(T value) {
    if (value == shared_->value) return;
    auto shared = shared_;  // a follower may destroy this object
    shared->value = value;
    shared->followers.tell(value, ++shared->version);
  }
  // Sets a copy that the function has changed.
  template <class F>
  void change(F function) {
    T changed = value();
    function(changed);
    set(std::move(changed));
  }

  // Calls the function at once, and then at each change. In a constructor this belongs into the
  // body, when all that the function uses is there.
  Following follow(std::function<void(const T&)> told) const {
    const T now = value();
    const auto version = shared_->version;
    told(now);
    auto following = add(std::move(told), version);
    if (version != shared_->version) shared_->followers.tell(T(value()), shared_->version);
    return following;
  }
  Following follow_changes(std::function<void(const T&)> told) const {
    return add(std::move(told), shared_->version);
  }

 private:
  struct Shared {
    explicit Shared(T initial) : value(std::move(initial)) {}
    T value;
    std::uint64_t version = 0;
    detail::Followers<T> followers;
  };

  Following add(std::function<void(const T&)> told, std::uint64_t seen) const {
    auto id = shared_->followers.add(std::move(told), seen);
    return {std::shared_ptr<detail::FollowerList>(shared_, &shared_->followers), id};
  }

  std::shared_ptr<Shared> shared_;
};

}  // namespace state
