// The messages that processes exchange over XPC: values of a few types, by their keys.

#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace xpc {

void wipe(void* memory, std::size_t size);

template <class T>
struct WipingAllocator : std::allocator<T> {
  void deallocate(T* memory, std::size_t count) {
    wipe(memory, count * sizeof(T));
    std::allocator<T>::deallocate(memory, count);
  }
};

// Bytes that leave no copy behind: messages carry keys.
using Data = std::vector<std::uint8_t, WipingAllocator<std::uint8_t>>;

struct Entry;
struct Value;

class Dictionary {
 public:
  void set(std::string_view key, Value value);
  const Value* find(std::string_view key) const;
  // Null also when the key has a value of another type.
  template <class T>
  const T* get(std::string_view key) const;

  std::span<const Entry> entries() const;  // in the order of their keys
  bool operator==(const Dictionary& other) const;

 private:
  std::vector<Entry> entries_;
};

struct Value : std::variant<bool, std::int64_t, std::uint64_t, Data, std::string, Dictionary> {
  using variant::variant;
};

struct Entry {
  std::string key;
  Value value;

  bool operator==(const Entry&) const = default;
};

template <class T>
const T* Dictionary::get(std::string_view key) const {
  return std::get_if<T>(find(key));
}

}  // namespace xpc
