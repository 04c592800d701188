#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "json/document.h"
#include "timing/date_time.h"

namespace plist {

class Value;
struct Member;
using Array = std::vector<Value>;
using Data = std::vector<std::uint8_t>;

// Refers to another object in archives that are property lists.
struct Uid {
  std::uint64_t number = 0;
};

// Stands in place of a value that a list has and that cannot be read, so that the others can.
struct Unreadable {
  std::string_view reason;  // a literal
};

// The members in the order of the text, also those that repeat a key.
class Dictionary {
 public:
  Dictionary();
  Dictionary(const Dictionary&);
  Dictionary(Dictionary&&) noexcept;
  Dictionary& operator=(const Dictionary&);
  Dictionary& operator=(Dictionary&&) noexcept;
  ~Dictionary();

  // If a key is repeated, the last value counts.
  const Value* find(std::string_view key) const;
  Value* find(std::string_view key);
  void set(std::string_view key, Value value);
  void add(std::string key, Value value);  // without a look at the others

  std::size_t size() const;
  const Member* begin() const;
  const Member* end() const;
  Member* begin();
  Member* end();

 private:
  std::vector<Member> members_;
};

// An integer that is not negative is always held as unsigned.
class Value : public std::variant<Unreadable, bool, std::uint64_t, std::int64_t, double,
                                  timing::DateTime, Uid, Data, std::string, Array, Dictionary> {
 public:
  using variant::variant;

  const bool* as_bool() const { return std::get_if<bool>(this); }
  const std::string* as_string() const { return std::get_if<std::string>(this); }
  const Array* as_array() const { return std::get_if<Array>(this); }
  const Dictionary* as_dictionary() const { return std::get_if<Dictionary>(this); }

  // The value as JSON, for the readers of records; its texts stay in this value. Data becomes an
  // array of its bytes, a date its text in RFC 3339. What JSON has no value for becomes null: what
  // was not readable, numbers that are not finite, and data beyond `largest_data_in_json`.
  json::Document view() const;
};

// A byte takes 40 times its size there.
inline constexpr std::size_t largest_data_in_json = 64 << 10;

struct Member {
  std::string key;
  Value value;
};

}  // namespace plist
