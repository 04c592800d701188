#include "events/fields.h"

#include <cstring>
#include <new>

namespace events {

const Value* Fields::find(std::string_view name) const {
  const Value* found = nullptr;
  for (const Field& field : *this) {
    if (field.name == name) found = &field.value;
  }
  return found;
}

void Fields::add(std::string_view name, Value value) {
  if (auto* text = value.as_text()) value = keep(*text);
  auto* node = new (memory_.allocate(sizeof(Node), alignof(Node))) Node{{name, value}};
  end_->store(node, std::memory_order_release);
  end_ = &node->next;
}

std::string_view Fields::keep(std::string_view text) {
  if (text.empty()) return {};
  auto* copy = static_cast<char*>(memory_.allocate(text.size(), 1));
  std::memcpy(copy, text.data(), text.size());
  return {copy, text.size()};
}

}  // namespace events
