#pragma once

#include <concepts>
#include <string>
#include <string_view>

// The text forms of a value, the same for every type of the system:
//
//   std::string to_text() const;                                what people and files read
//   static std::expected<T, E> from_text(std::string_view);     reads that back
//   std::string to_debug() const;                               where logs show something else
//
// An enumeration has a free function `to_text(E)` beside it. The error of from_text says for the
// reader what is wrong: it has a text form of its own or is a std::string.
namespace text {

template <class T>
concept String = std::same_as<std::remove_cvref_t<T>, std::string> ||
                 std::same_as<std::remove_cvref_t<T>, std::string_view>;

template <class T>
concept HasText = requires(const T& value) {
  { value.to_text() } -> String;
};

template <class T>
concept Displayable = HasText<T> || requires(const T& value) {
  { to_text(value) } -> String;
};

// The text of either kind: a std::string, or a std::string_view when the type gives one.
template <Displayable T>
auto of(const T& value) {
  if constexpr (HasText<T>) {
    return value.to_text();
  } else {
    return to_text(value);
  }
}

}  // namespace text
