#pragma once

#include <cstdint>

namespace http1 {

// How the end of a body is told (RFC 9112, section 6.3).
struct Framing {
  enum class Kind : std::uint8_t { length, chunked, until_close };

  Kind kind = Kind::length;
  std::uint64_t length = 0;

  bool is_empty() const { return kind == Kind::length && length == 0; }
  bool operator==(const Framing&) const = default;
};

}  // namespace http1
