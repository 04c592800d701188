#pragma once

#include <string>
#include <utility>

namespace secret {

// A value that is read and written as it is, but shows as REDACTED in logs. Passwords and tokens
// belong into a secret::Text, which does the same and leaves no copies in memory.
template <class T>
struct Redacted {
  T value{};

  bool operator==(const Redacted&) const = default;

  std::string to_debug() const { return "REDACTED"; }
  const T& to_form() const { return value; }
  static Redacted from_form(T value) { return {std::move(value)}; }
  static constexpr bool is_secret = true;
};

}  // namespace secret
