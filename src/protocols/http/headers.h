#pragma once

#include <expected>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "http/syntax_error.h"
#include "record/record.h"

namespace secret {
class Text;
}

namespace http {

// The value of a header: any bytes but control characters. Headers carry passwords and tokens, so
// the memory is wiped and nothing prints a value by itself. Copies share the bytes.
class HeaderValue {
 public:
  HeaderValue() = default;
  static std::expected<HeaderValue, SyntaxError> from_bytes(std::string_view bytes);

  std::string_view bytes() const;
  // Only a value of visible ASCII characters, spaces and tabs is a text.
  std::expected<std::string_view, SyntaxError> text() const;

  // A sensitive value stays out of the tables of header compression (RFC 7541, section 7.1.3).
  void set_sensitive() { is_sensitive_ = true; }
  bool is_sensitive() const { return is_sensitive_; }

  bool operator==(const HeaderValue& other) const { return bytes() == other.bytes(); }

 private:
  std::shared_ptr<const secret::Text> bytes_;
  bool is_sensitive_ = false;
};

struct Header {
  std::string name;  // in lower case
  std::vector<HeaderValue> values;
};

// The headers of a message in the order in which their names first came. A name may have several
// values, which keep their order. In records it is an object: {"accept": "*/*", "via": ["a", "b"]};
// logs show "<redacted>". A message has few headers, so names are searched one after the other.
class HeaderMap {
 public:
  // Adds a value to those that the name has. Letter case does not count in names.
  std::expected<void, SyntaxError> append(std::string_view name, HeaderValue value);
  std::expected<void, SyntaxError> append(std::string_view name, std::string_view value);

  // Replaces the values that the name has.
  std::expected<void, SyntaxError> set(std::string_view name, std::string_view value);
  void remove(std::string_view name);

  const std::vector<HeaderValue>& values(std::string_view name) const;  // empty without the name
  std::optional<std::string_view> first(std::string_view name) const;
  bool contains(std::string_view name) const { return !values(name).empty(); }

  bool empty() const { return headers_.empty(); }
  std::size_t size() const { return headers_.size(); }  // counts names
  auto begin() const { return headers_.begin(); }
  auto end() const { return headers_.end(); }

  // With "<REDACTED>" in place of every value, or of all values that a name has.
  HeaderMap with_values_redacted() const;
  HeaderMap with_names_only() const;

  // Whatever the order of the names.
  bool equals(const HeaderMap& other) const;
  std::size_t hash() const;

  RECORD_VALUE(HeaderMap);

 private:
  std::vector<Header> headers_;
  std::size_t further_values_ = 0;
};

}  // namespace http
