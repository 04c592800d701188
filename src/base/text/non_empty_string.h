/*
 * Wraps a string whose emptiness is checked on creation: `from_text` returns an error for empty
 * text, and else the wrapped copy.
 */
#pragma once

#include <expected>
#include <string>
#include <string_view>

namespace text {

struct EmptyStringError {
  std::string_view to_text() const { return "cannot create NonEmptyString from an empty string"; }
};

class NonEmptyString {
 public:
  static std::expected<NonEmptyString, EmptyStringError> from_text(std::string_view text) {
    if (text.empty()) return std::unexpected(EmptyStringError());
    return NonEmptyString(text);
  }
  const std::string& to_text() const { return text_; }

  auto operator<=>(const NonEmptyString&) const = default;

 private:
  // Private because it does not check; `from_text` must have done so.
  explicit NonEmptyString(std::string_view text) : text_(text) {}

  std::string text_;
};

}  // namespace text
