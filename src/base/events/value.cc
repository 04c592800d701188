/*
 * Turns a logged value into text, alone or as an element of a list. The text is built by
 * append_to, which visits the value in its own type.
 */
#include "events/value.h"

#include <fmt/format.h>

#include "text/buffer.h"
#include "text/quote.h"
#include "timing/duration.h"

namespace events {

std::string Value::to_text() const {
  text::Buffer text;
  append_to(text);
  return std::string(text.view());
}

void Value::append_to(text::Buffer& text) const {
  visit([&](auto value) {
    if constexpr (std::same_as<decltype(value), std::string_view>) {
      text += value;
    } else if constexpr (std::integral<decltype(value)> && !std::same_as<decltype(value), bool>) {
      // A bool is kept out of this branch and so reads true or false, not 1 or 0.
      fmt::format_int digits(value);
      text += std::string_view(digits.data(), digits.size());
    } else {
      text += fmt::format("{}", value);
    }
  });
}

namespace detail {

std::string duration_text(std::int64_t nanoseconds) {
  return timing::duration_text(std::chrono::nanoseconds(nanoseconds));
}

std::string bytes_text(const std::uint8_t* bytes, std::size_t size) {
  return fmt::format("[{:02x}]", fmt::join(bytes, bytes + size, " "));
}

void ListText::add(const Value& element) {
  // The text starts as "[", so a size above 1 means an element came before: 1 and 2 give "[1",
  // then "[1, 2".
  if (text_.size() > 1) text_ += ", ";
  auto* text = element.as_text();
  text_ += text ? text::quoted(*text) : element.to_text();
}

}  // namespace detail
}  // namespace events
