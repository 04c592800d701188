#include "events/value.h"

#include <fmt/format.h>

#include "text/quote.h"
#include "timing/duration.h"

namespace events {

std::string Value::to_text() const {
  return visit([](auto value) { return fmt::format("{}", value); });
}

namespace detail {

std::string duration_text(std::int64_t nanoseconds) {
  return timing::duration_text(std::chrono::nanoseconds(nanoseconds));
}

std::string bytes_text(const std::uint8_t* bytes, std::size_t size) {
  return fmt::format("[{:02x}]", fmt::join(bytes, bytes + size, " "));
}

void ListText::add(const Value& element) {
  if (text_.size() > 1) text_ += ", ";
  auto* text = element.as_text();
  text_ += text ? text::quoted(*text) : element.to_text();
}

}  // namespace detail
}  // namespace events
