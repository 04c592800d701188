#pragma once

#include <cstdint>
#include <expected>
#include <string>

namespace firewall {

struct Error {
  enum Kind : std::uint8_t { NotRunning, ApplyError, FailedToEnable };

  Kind kind = NotRunning;
  std::string detail;  // of the last two: what the packet filter said

  std::string to_text() const;
  std::string to_debug() const;  // ApplyError("...")
  bool operator==(const Error&) const = default;
};

template <class T = void>
using Result = std::expected<T, Error>;

}  // namespace firewall
