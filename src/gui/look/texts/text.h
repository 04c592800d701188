#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <string>
#include <type_traits>
#include <utility>

namespace texts {

// The text of a message, in UTF-8. It converts by itself to the GUI toolkit's string type, which
// this module does not know: label->setText(texts::current().connect()).
struct Text : std::string {
  using std::string::string;
  Text(std::string text) : std::string(std::move(text)) {}

  template <class ToolkitString>
    requires requires(const char* begin, std::ptrdiff_t size) {
      { ToolkitString::fromUtf8(begin, size) } -> std::same_as<ToolkitString>;
    }
  operator ToolkitString() const {
    return ToolkitString::fromUtf8(data(), static_cast<std::ptrdiff_t>(size()));
  }
};

// The numbers that messages take. A fraction does not become a whole number silently, and a truth
// value neither.
struct Integer {
  template <std::integral T>
    requires(!std::same_as<T, bool>)
  constexpr Integer(T number) : value(static_cast<std::int64_t>(number)) {}

  std::int64_t value;
};

struct Number {
  template <class T>
    requires(std::is_arithmetic_v<T> && !std::same_as<T, bool>)
  constexpr Number(T number) : value(static_cast<double>(number)) {}

  double value;
};

}  // namespace texts
