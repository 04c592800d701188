// The named values that an event or a span carries.

#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <memory>
#include <string_view>
#include <vector>

#include "events/value.h"

namespace events {

struct Field {
  std::string_view name;
  Value value;
};

// In the order in which they were added. One thread at a time may add while others read.
class Fields {
  struct Node {
    Field field;
    std::atomic<const Node*> next = nullptr;
  };

 public:
  class Iterator {
   public:
    explicit Iterator(const Node* node) : node_(node) {}
    const Field& operator*() const { return node_->field; }
    const Field* operator->() const { return &node_->field; }
    Iterator& operator++() {
      node_ = node_->next.load(std::memory_order_acquire);
      return *this;
    }
    bool operator==(const Iterator&) const = default;

   private:
    const Node* node_;
  };

  Fields() = default;
  Fields(const Fields&) = delete;

  Iterator begin() const { return Iterator(first_.load(std::memory_order_acquire)); }
  Iterator end() const { return Iterator(nullptr); }
  bool empty() const { return begin() == end(); }
  const Value* find(std::string_view name) const;  // the last of this name, or null

  // The name is a literal; a text is copied.
  void add(std::string_view name, Value value);
  // A copy that lives as long as the fields.
  std::string_view keep(std::string_view text);

 private:
  std::byte* allocate(std::size_t size);

  alignas(Node) std::array<std::byte, 384> near_;
  std::size_t used_ = 0;                           // of it
  std::vector<std::unique_ptr<std::byte[]>> far_;  // what found no room there
  std::atomic<const Node*> first_ = nullptr;
  std::atomic<const Node*>* end_ = &first_;
};

}  // namespace events
