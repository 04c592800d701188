// For messages that repeat: lets each through once in a while and counts the others.
//
//   static auto& recent = *new events::LogCache(std::chrono::hours(1));
//   if (auto suppressed = recent.should_log(message)) {
//     LOG_WARN("{}", message).with("trace_log_count", *suppressed);
//   }

#pragma once

#include <cstdint>
#include <list>
#include <mutex>
#include <optional>
#include <string_view>
#include <unordered_map>

#include "async/time.h"

namespace events {

// Remembers 1024 messages, by hashes of them, and forgets the one that came least recently. Used by
// any thread.
class LogCache {
 public:
  explicit LogCache(async::Duration interval) : interval_(interval) {}

  // When the message is due, how often it was not since it last was. A new one is due at once.
  std::optional<std::uint64_t> should_log(std::string_view message);

 private:
  struct Entry {
    std::uint64_t key = 0;
    async::Instant due;
    std::uint64_t suppressed = 0;
  };

  const async::Duration interval_;
  std::mutex mutex_;
  std::list<Entry> entries_;  // the latest first
  std::unordered_map<std::uint64_t, std::list<Entry>::iterator> by_key_;
};

}  // namespace events
