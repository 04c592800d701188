#pragma once

#include <list>
#include <mutex>
#include <optional>
#include <unordered_map>

#include "dns_resolver/lookup.h"
#include "dns_resolver/net_error.h"

namespace dns_resolver {

// Answers, positive and negative, for as long as they may be used; when it is full, the one that
// was asked for longest ago goes. For any thread.
//
// The cache's clock goes on while the computer sleeps: answers age then too.
class Cache {
 public:
  Cache(std::size_t capacity, std::optional<std::chrono::seconds> negative_max_ttl);

  // The times to live of its records are what is left of them.
  std::optional<Result<Lookup>> find(const dns::Question& question);
  // Keeps no failures, and no negative answers without the SOA record that says for how long.
  void insert(const dns::Question& question, const Result<Lookup>& answer);
  void remove(const dns::Question& question);

 private:
  struct Entry {
    dns::Question question;
    Result<Lookup> answer;
    platform::ContinuousClock::time_point stored_at;
    async::Duration lifetime;
  };
  using Entries = std::list<std::shared_ptr<const Entry>>;
  struct Hash {
    std::size_t operator()(const dns::Question& question) const noexcept;
  };

  async::Duration lifetime_of(const Result<Lookup>& answer) const;
  std::shared_ptr<const Entry> use(const dns::Question& question);
  void remove_locked(const dns::Question& question);

  const std::size_t capacity_;
  const std::chrono::seconds negative_max_ttl_;

  std::mutex mutex_;
  Entries by_use_;  // the latest first
  std::unordered_map<dns::Question, Entries::iterator, Hash> places_;
};

}  // namespace dns_resolver
