/*
 * Keeps the entries in a vector sorted by key, without duplicates, so that lookups are binary
 * searches and equality does not depend on the order of insertion.
 */
#include "xpc/dictionary.h"

#include <algorithm>
#include <cstring>

namespace xpc {

void wipe(void* memory, std::size_t size) {
  // The pointer is volatile, so the compiler cannot assume that it calls memset and drop a write
  // to memory that is about to be freed.
  static void* (*const volatile never_optimised_away)(void*, int, std::size_t) = std::memset;
  never_optimised_away(memory, 0, size);
}

void Dictionary::set(std::string_view key, Value value) {
  auto place = std::ranges::lower_bound(entries_, key, {}, &Entry::key);
  if (place != entries_.end() && place->key == key) {
    place->value = std::move(value);
  } else {
    entries_.insert(place, {std::string(key), std::move(value)});
  }
}

const Value* Dictionary::find(std::string_view key) const {
  auto place = std::ranges::lower_bound(entries_, key, {}, &Entry::key);
  return place != entries_.end() && place->key == key ? &place->value : nullptr;
}

std::span<const Entry> Dictionary::entries() const { return entries_; }

bool Dictionary::operator==(const Dictionary& other) const = default;

}  // namespace xpc
