#pragma once

#include <chrono>
#include <compare>
#include <cstdint>
#include <expected>
#include <span>
#include <string>
#include <string_view>

namespace timing {

// The clock on the wall, in UTC. It reaches from 1677 to 2262.
using WallTime = std::chrono::sys_time<std::chrono::nanoseconds>;

enum class SyntaxError : std::uint8_t { not_a_date_time };
std::string_view to_text(SyntaxError error);

// A moment as messages and files write it, with the offset from UTC of whoever wrote it. Two are
// equal when they are the same moment. Unlike WallTime it holds every year from 0000 to 9999, since
// services write the first or the last of them for "never".
class DateTime {
 public:
  DateTime() = default;  // 1970-01-01T00:00:00Z
  DateTime(WallTime time);
  // Moments beyond the years 0000 to 9999 become the nearest within.
  explicit DateTime(std::chrono::sys_seconds time);

  // The nearest moment that WallTime can hold.
  WallTime time() const;
  std::chrono::minutes offset() const { return offset_; }

  // RFC 3339: 2024-05-01T13:45:09.25Z, 2024-05-01T15:45:09+02:00.
  std::string to_text() const;
  static std::expected<DateTime, SyntaxError> from_text(std::string_view text);

  bool operator==(const DateTime& other) const { return (*this <=> other) == 0; }
  std::strong_ordering operator<=>(const DateTime& other) const;

 private:
  std::chrono::sys_seconds seconds_{};
  std::chrono::nanoseconds fraction_{};
  std::chrono::minutes offset_{};
};

// The time of a log line, 2024-05-01T13:45:09.250Z, without allocating.
void write_log_time(WallTime time, std::span<char, 24> out);

}  // namespace timing
