/*
 * Decides whether a repeated message is due, with a list of entries ordered by last call and a map
 * from message hash into that list. Under the lock, the entry is found or made, brought to the
 * front and tested against its due time. List and map must change together.
 */
#include "events/log_cache.h"

namespace events {

namespace {

constexpr std::size_t most_entries = 1024;

// FNV-1a
std::uint64_t hash(std::string_view text) {
  std::uint64_t hash = 0xcbf29ce484222325;
  for (char c : text) hash = (hash ^ static_cast<unsigned char>(c)) * 0x100000001b3;
  return hash;
}

}  // namespace

std::optional<std::uint64_t> LogCache::should_log(std::string_view message) {
  auto key = hash(message);
  auto now = async::now();
  std::lock_guard lock(mutex_);
  if (auto known = by_key_.find(key); known != by_key_.end()) {
    // Splicing keeps the iterator in `by_key_` valid. Refused calls refresh an entry too.
    entries_.splice(entries_.begin(), entries_, known->second);
  } else {
    if (entries_.size() == most_entries) {
      by_key_.erase(entries_.back().key);
      entries_.pop_back();
    }
    entries_.push_front({.key = key, .due = now});
    by_key_[key] = entries_.begin();
  }
  Entry& entry = entries_.front();
  if (now < entry.due) {
    ++entry.suppressed;
    return std::nullopt;
  }
  // With an interval of an hour, calls at minutes 0, 10, 20 and 60 return 0, nothing, nothing and
  // 2.
  entry.due = now + interval_;
  return std::exchange(entry.suppressed, 0);
}

}  // namespace events
