/*
 * Keeps fields as a linked list whose nodes and texts are carved from the 384 bytes inside the
 * object, or from the heap when a piece doesn't fit. Nothing is freed before the object itself
 * goes. Readers may walk the list while one thread appends.
 */
#include "events/fields.h"

#include <cstring>
#include <new>

namespace events {

const Value* Fields::find(std::string_view name) const {
  const Value* found = nullptr;
  for (const Field& field : *this) {
    // No early exit, since the last field of a name wins.
    if (field.name == name) found = &field.value;
  }
  return found;
}

void Fields::add(std::string_view name, Value value) {
  if (auto* text = value.as_text()) value = keep(*text);
  auto* node = new (allocate(sizeof(Node))) Node{{name, value}};
  // The node is complete before this release store, which pairs with the iterator's acquire loads.
  end_->store(node, std::memory_order_release);
  end_ = &node->next;
}

std::string_view Fields::keep(std::string_view text) {
  if (text.empty()) return {};
  auto* copy = reinterpret_cast<char*>(allocate(text.size()));
  std::memcpy(copy, text.data(), text.size());
  return {copy, text.size()};
}

std::byte* Fields::allocate(std::size_t size) {
  if (size > near_.size() - used_) {
    return far_.emplace_back(std::make_unique_for_overwrite<std::byte[]>(size)).get();
  }
  auto* begin = near_.data() + used_;
  // Rounds up so that the next piece is aligned for a Node: with an alignment of 8, 5 bytes take 8
  // and 9 take 16.
  used_ += (size + alignof(Node) - 1) / alignof(Node) * alignof(Node);
  return begin;
}

}  // namespace events
