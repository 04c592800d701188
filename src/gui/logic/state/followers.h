// The list of functions that follow a state or an event. Everything here stays on the thread of the
// app's user interface.

#pragma once

#include <cstdint>
#include <functional>
#include <list>
#include <memory>
#include <utility>

namespace state {

namespace detail {
class FollowerList {
 public:
  virtual ~FollowerList() = default;
  virtual void remove(std::uint64_t id) = 0;
};
}  // namespace detail

// Keeps a function being called; the call that runs when it goes is the last one. It may outlive
// what is followed.
class [[nodiscard]] Following {
 public:
  Following() = default;
  Following(std::weak_ptr<detail::FollowerList> list, std::uint64_t id)
      : list_(std::move(list)), id_(id) {}
  Following(Following&& other) noexcept = default;
  Following& operator=(Following other) noexcept {
    std::swap(list_, other.list_);
    std::swap(id_, other.id_);
    return *this;
  }
  ~Following() {
    if (auto list = list_.lock()) list->remove(id_);
  }

 private:
  std::weak_ptr<detail::FollowerList> list_;
  std::uint64_t id_ = 0;
};

namespace detail {

template <class T>
class Followers final : public FollowerList {
 public:
  using Told = std::function<void(const T&)>;

  // `seen` is the newest version that the follower knows.
  std::uint64_t add(Told told, std::uint64_t seen) {
    entries_.push_back({++last_id_, seen, std::move(told)});
    return last_id_;
  }

  // Tells all who do not know this version yet. They may follow, stop following, and bring a newer
  // version, after which nobody is told of this one any more.
  void tell(const T& value, std::uint64_t version) {
    ++telling_;
    for (Entry& entry : entries_) {
      if (entry.is_gone || entry.seen >= version) continue;
      entry.seen = version;
      entry.told(value);
    }
    if (--telling_ == 0) entries_.remove_if([](const Entry& entry) { return entry.is_gone; });
  }

  void remove(std::uint64_t id) override {
    for (auto entry = entries_.begin(); entry != entries_.end(); ++entry) {
      if (entry->id != id) continue;
      entry->is_gone = true;
      if (telling_ == 0) entries_.erase(entry);
      return;
    }
  }

 private:
  struct Entry {
    std::uint64_t id;
    std::uint64_t seen;
    Told told;
    bool is_gone = false;
  };

  std::list<Entry> entries_;
  std::uint64_t last_id_ = 0;
  int telling_ = 0;
};

}  // namespace detail

}  // namespace state
