#pragma once

#include <concepts>
#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "json/document.h"
#include "json/writer.h"

namespace json {

class DocumentBuilder;
class Value;
struct Member;
using Array = std::vector<Value>;

// The members of an object in the order in which their keys first came. Each key occurs once.
class Object {
 public:
  Object();
  Object(std::initializer_list<Member> members);  // a later member replaces one with the same key
  explicit Object(const Node& node);              // see Value(const Node&)
  Object(const Object&);
  Object(Object&&) noexcept;
  Object& operator=(const Object&);
  Object& operator=(Object&&) noexcept;
  ~Object();

  const Value* find(std::string_view key) const;
  Value* find(std::string_view key);
  Value& operator[](std::string_view key);  // adds a null when there is none
  bool erase(std::string_view key);

  std::size_t size() const;
  const Member* begin() const;
  const Member* end() const;

  bool operator==(const Object& other) const;  // whatever the order of the members

 private:
  std::vector<Member> members_;
};

// Any JSON value, owned and changeable: for content whose shape is not known, or not ours. Content
// with a known shape is better described as a record.
class Value {
 public:
  Value() = default;  // null
  Value(std::nullptr_t) {}
  Value(std::same_as<bool> auto value) : content_(value) {}
  Value(std::unsigned_integral auto value)
    requires(!std::same_as<decltype(value), bool>)
      : content_(std::uint64_t{value}) {}
  Value(std::signed_integral auto value) {
    if (value < 0) {
      content_ = std::int64_t{value};
    } else {
      content_ = static_cast<std::uint64_t>(value);
    }
  }
  Value(double value) : content_(value) {}
  Value(std::string value) : content_(std::move(value)) {}
  Value(std::string_view value) : content_(std::string(value)) {}
  Value(const char* value) : content_(std::string(value)) {}
  Value(Array value) : content_(std::move(value)) {}
  Value(Object value) : content_(std::move(value)) {}

  // If the text repeats a key, the last value counts.
  static std::expected<Value, Error> parse(std::string_view text);

  // The value of a node that is not cut. It recurses: check how deep the node is nested.
  explicit Value(const Node& node);

  // The value as a document, for the readers of records; its strings stay in this value.
  Document view() const;

  std::string to_json(Layout layout = Layout::compact) const;
  void write(Writer& writer) const;

  // Each as_...() returns nothing, or null, if the value has another type.
  bool is_null() const { return std::holds_alternative<std::monostate>(content_); }
  std::optional<bool> as_bool() const;
  std::optional<std::int64_t> as_i64() const;   // an integer in this range
  std::optional<std::uint64_t> as_u64() const;  // an integer in this range
  std::optional<double> as_double() const;      // any number
  const std::string* as_string() const { return std::get_if<std::string>(&content_); }
  const Array* as_array() const { return std::get_if<Array>(&content_); }
  const Object* as_object() const { return std::get_if<Object>(&content_); }
  Array* as_array() { return std::get_if<Array>(&content_); }
  Object* as_object() { return std::get_if<Object>(&content_); }

  // The member of an object; null for a missing key and for a value that is no object.
  const Value* find(std::string_view key) const;

  bool operator==(const Value& other) const;  // 1 and 1.0 differ

 private:
  void add_to(DocumentBuilder& out) const;

  // An integer that is not negative is always held as unsigned.
  std::variant<std::monostate, bool, std::uint64_t, std::int64_t, double, std::string, Array,
               Object>
      content_;
};

struct Member {
  std::string key;
  Value value;
};

}  // namespace json
