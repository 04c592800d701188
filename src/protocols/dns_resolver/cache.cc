/*
 * Keeps answers in a list ordered by last use, with a hash map from each question to its place
 * there. One mutex guards both, while the entries are immutable and shared, so `find` holds the
 * lock only to fetch one and then copies and ages it. `insert` works out a lifetime first and
 * stores nothing when that is not positive.
 */
#include "dns_resolver/cache.h"

#include <algorithm>

namespace dns_resolver {
namespace {

using std::chrono::seconds;

constexpr seconds longest_lifetime{86400};

void count_down(std::vector<dns::Record>& records, async::Duration age) {
  auto passed = static_cast<std::uint32_t>(std::chrono::floor<seconds>(age).count());
  // The minimum keeps the unsigned subtraction from wrapping: after 12.7 s, a 300 becomes 288 and
  // a 5 becomes 0.
  for (dns::Record& record : records) record.ttl -= std::min(record.ttl, passed);
}

}  // namespace

Cache::Cache(std::size_t capacity, std::optional<seconds> negative_max_ttl)
    : capacity_(capacity), negative_max_ttl_(negative_max_ttl.value_or(longest_lifetime)) {}

std::size_t Cache::Hash::operator()(const dns::Question& question) const noexcept {
  return std::hash<dns::Name>()(question.name) + std::to_underlying(question.type);
}

std::optional<Result<Lookup>> Cache::find(const dns::Question& question) {
  auto entry = use(question);
  if (!entry) return std::nullopt;
  async::Duration age = async::continuous_now() - entry->stored_at;
  if (age >= entry->lifetime) return std::nullopt;

  if (!entry->answer) {
    NoRecords negative = *entry->answer.error().no_records();
    count_down(negative.authorities, age);
    negative.from_memory = true;
    return std::unexpected(std::move(negative));
  }
  Lookup lookup = *entry->answer;
  for (auto* records : {&lookup.answers, &lookup.authorities, &lookup.additionals})
    count_down(*records, age);
  // Age is measured on the continuous clock but `valid_until` on that of `async::now`, so only the
  // time left is carried over: 300 s kept for 100 s gives 200 s from now.
  lookup.valid_until = async::after(entry->lifetime - age);
  lookup.from_memory = true;
  return lookup;
}

void Cache::insert(const dns::Question& question, const Result<Lookup>& answer) {
  async::Duration lifetime = std::min<async::Duration>(lifetime_of(answer), longest_lifetime);
  // With a capacity of zero, `back()` below would be called on an empty list.
  if (capacity_ == 0 || lifetime <= seconds(0)) return;
  auto entry = std::make_shared<Entry>(question, answer, async::continuous_now(), lifetime);

  std::lock_guard lock(mutex_);
  // Done before the size is checked, so that replacing an answer in a full cache pushes out no
  // other.
  remove_locked(question);
  if (by_use_.size() == capacity_) remove_locked(by_use_.back()->question);
  by_use_.push_front(std::move(entry));
  places_.emplace(question, by_use_.begin());
}

void Cache::remove(const dns::Question& question) {
  std::lock_guard lock(mutex_);
  remove_locked(question);
}

// A failure without an SOA record gets zero, which `insert` turns away. With a record TTL of 3600,
// a minimum of 900 and no configured maximum, a negative answer gets 900 s.
async::Duration Cache::lifetime_of(const Result<Lookup>& answer) const {
  if (answer) return answer->valid_until - async::now();
  const NoRecords* negative = answer.error().no_records();
  const dns::Record* record = negative ? negative->soa() : nullptr;
  auto soa = record ? record->soa() : std::nullopt;
  if (!soa) return {};
  return std::min({seconds(record->ttl), seconds(soa->minimum), negative_max_ttl_});  // RFC 2308, 5
}

std::shared_ptr<const Cache::Entry> Cache::use(const dns::Question& question) {
  std::lock_guard lock(mutex_);
  auto place = places_.find(question);
  if (place == places_.end()) return nullptr;
  // Splicing relinks the node without invalidating iterators, so `places_` needs no update.
  by_use_.splice(by_use_.begin(), by_use_, place->second);
  return *place->second;
}

void Cache::remove_locked(const dns::Question& question) {
  // The map is searched before the list is touched, since `question` may lie inside the entry that
  // `erase` lets go.
  if (auto place = places_.extract(question)) by_use_.erase(place.mapped());
}

}  // namespace dns_resolver
