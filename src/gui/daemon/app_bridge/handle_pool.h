// The records that stay in the library, and who counts on them.

#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <unordered_map>
#include <utility>

#include "api_wire/codec.h"

namespace app_bridge {

using HandleId = std::uint64_t;

// One for each type of record, for any thread. A record is never changed in place: its readers keep
// the one they have, and a setter puts a changed copy under its id.
template <class T>
class HandlePool {
 public:
  static HandlePool& get() {
    static auto& pool = *new HandlePool;  // used until the process ends
    return pool;
  }

  // With one count, which is the caller's.
  HandleId add(std::shared_ptr<T> record) {
    std::lock_guard lock(mutex_);
    HandleId id = next_;
    if (!entries_.try_emplace(id, std::move(record), 1).second)
      throw std::runtime_error("all handles of a type are in use");
    next_ = id == last_id ? 1 : id + 1;
    return id;
  }

  // add_reference() and drop_reference() return false if the id is unknown.
  bool add_reference(HandleId id) {
    std::lock_guard lock(mutex_);
    auto entry = entries_.find(id);
    if (entry == entries_.end()) return false;
    ++entry->second.count;
    return true;
  }
  bool drop_reference(HandleId id) {
    std::shared_ptr<T> last;  // destroyed without the lock
    std::lock_guard lock(mutex_);
    auto entry = entries_.find(id);
    if (entry == entries_.end()) return id < cleared_below_;
    if (--entry->second.count == 0) {
      last = std::move(entry->second.record);
      entries_.erase(entry);
    }
    return true;
  }

  // Null if there is none.
  std::shared_ptr<T> find(HandleId id) const {
    std::lock_guard lock(mutex_);
    auto entry = entries_.find(id);
    return entry == entries_.end() ? nullptr : entry->second.record;
  }

  // Takes the record out, for whoever has its only count.
  std::shared_ptr<T> take(HandleId id) {
    std::lock_guard lock(mutex_);
    auto entry = entries_.find(id);
    if (entry == entries_.end()) throw api_wire::DecodeError("there is no such handle");
    if (entry->second.count != 1)
      throw api_wire::DecodeError("a record that others use cannot be given away");
    auto record = std::move(entry->second.record);
    entries_.erase(entry);
    return record;
  }

  template <class Change>
  void change(HandleId id, Change change) {
    std::shared_ptr<T> before;  // destroyed without the lock
    std::lock_guard lock(mutex_);
    auto& record = entries_.at(id).record;
    auto after = std::make_shared<T>(*record);
    change(*after);
    before = std::exchange(record, std::move(after));
  }

  std::size_t size() const {
    std::lock_guard lock(mutex_);
    return entries_.size();
  }
  // Drops all records, on which somebody may still count.
  void clear() {
    std::unordered_map<HandleId, Entry> all;  // destroyed without the lock
    std::lock_guard lock(mutex_);
    all.swap(entries_);
    cleared_below_ = next_;
  }

 private:
  // After this id they start anew at 1. The interface with the app fixes the number: every id fits
  // into a signed 32-bit integer.
  static constexpr HandleId last_id = 2'147'483'600;

  struct Entry {
    std::shared_ptr<T> record;
    std::int32_t count = 0;  // of the app, and of calls
  };

  mutable std::mutex mutex_;
  std::unordered_map<HandleId, Entry> entries_;
  HandleId next_ = 1;
  // clear() has dropped all records with lower ids. The app still drops its references to them,
  // which is no mistake.
  HandleId cleared_below_ = 0;
};

// One count on a record that a call only uses.
template <class T>
class Handle {
 public:
  static Handle of(std::shared_ptr<T> record) {
    auto id = HandlePool<T>::get().add(record);
    return Handle(id, std::move(record));
  }
  // Takes over the count that came with the id.
  static Handle read_from(api_wire::Decoder& decoder) {
    auto id = decoder.read<HandleId>();
    auto record = HandlePool<T>::get().find(id);
    if (!record) throw api_wire::DecodeError("there is no such handle");
    return Handle(id, std::move(record));
  }
  Handle(Handle&& other) noexcept
      : id_(std::exchange(other.id_, 0)), record_(std::move(other.record_)) {}
  Handle& operator=(Handle&&) = delete;
  ~Handle() {
    if (id_ != 0) HandlePool<T>::get().drop_reference(id_);
  }

  // Gives the app a count of its own.
  template <class Encoder>
  void write_to(Encoder& encoder) const {
    HandlePool<T>::get().add_reference(id_);
    encoder.template write_id<T>(id_);
  }

  T& operator*() const { return *record_; }
  T* operator->() const { return record_.get(); }
  const std::shared_ptr<T>& record() const { return record_; }
  template <class Change>
  void change(Change change) const {
    HandlePool<T>::get().change(id_, std::move(change));
  }

 private:
  Handle(HandleId id, std::shared_ptr<T> record) : id_(id), record_(std::move(record)) {}

  HandleId id_;
  std::shared_ptr<T> record_;
};

}  // namespace app_bridge
