#include "events/value.h"

#include <fmt/format.h>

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

}  // namespace detail
}  // namespace events
