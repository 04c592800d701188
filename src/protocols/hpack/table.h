#pragma once

#include <cstddef>
#include <deque>
#include <optional>
#include <string>
#include <string_view>

#include "http/headers.h"

namespace hpack {

inline constexpr std::size_t default_table_size = 4096;

struct Field {
  std::string_view name;
  std::string_view value;
  // The value of an entry of the dynamic table, for whoever keeps it: a copy shares the bytes.
  const http::HeaderValue* stored = nullptr;

  std::size_t size() const { return name.size() + value.size() + 32; }  // RFC 7541, section 4.1
  bool operator==(const Field& other) const { return name == other.name && value == other.value; }
};

// The static table and a dynamic one, under their common indices (RFC 7541, section 2.3).
class Table {
 public:
  static constexpr std::size_t newest = 62;

  // The field points into the table, and stays valid until the table changes.
  std::optional<Field> at(std::size_t index) const;

  struct Match {
    std::size_t index = 0;  // 0: not even the name is there
    bool has_value = false;
  };
  static Match find_static(Field field);
  Match find_dynamic(Field field) const;

  // Makes room by dropping the oldest. One that is larger than the table only empties it. `field`
  // may refer to an entry; its value has no control characters.
  void insert(Field field);
  void resize(std::size_t max_size);
  std::size_t size() const { return size_; }
  std::size_t max_size() const { return max_size_; }

 private:
  struct Entry {
    std::string name;
    http::HeaderValue value;
    Field field() const { return {name, value.bytes(), &value}; }
  };
  void evict();

  std::deque<Entry> entries_;  // the newest first
  std::size_t size_ = 0;
  std::size_t max_size_ = default_table_size;
};

}  // namespace hpack
