// Values that can be logged, as a field or in a message: numbers, truth values and texts as they
// are, lists by their elements, anything else by its text form, and secrets as REDACTED. A type
// without a text form does not compile.

#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>

namespace text {
class Buffer;
}

namespace events {

// One of five types. A text is not owned.
class Value {
 public:
  Value(bool value) : kind_(Kind::truth), truth_(value) {}
  Value(std::int64_t value) : kind_(Kind::integer), integer_(value) {}
  Value(std::uint64_t value) : kind_(Kind::natural), natural_(value) {}
  Value(double value) : kind_(Kind::real), real_(value) {}
  Value(std::string_view value) : kind_(Kind::text), text_(value) {}

  // Calls `function` with the value in its own type.
  template <class F>
  decltype(auto) visit(F&& function) const {
    switch (kind_) {
      case Kind::truth:
        return function(truth_);
      case Kind::integer:
        return function(integer_);
      case Kind::natural:
        return function(natural_);
      case Kind::real:
        return function(real_);
      case Kind::text:
        break;
    }
    return function(text_);
  }

  const std::string_view* as_text() const { return kind_ == Kind::text ? &text_ : nullptr; }

  std::string to_text() const;
  void append_to(text::Buffer& text) const;

 private:
  enum class Kind : std::uint8_t { truth, integer, natural, real, text } kind_;
  union {
    bool truth_;
    std::int64_t integer_;
    std::uint64_t natural_;
    double real_;
    std::string_view text_;
  };
};

namespace detail {

std::string duration_text(std::int64_t nanoseconds);                  // 1.5s
std::string bytes_text(const std::uint8_t* bytes, std::size_t size);  // [0a 1b ff]

// The text of a list: [1, 2], ["a", "b"].
class ListText {
 public:
  void add(const Value& element);
  std::string take() && { return std::move(text_) + "]"; }

 private:
  std::string text_ = "[";
};

// Converts a value to one of the types of Value, or to a std::string if its text must be made.
template <class T>
auto logged(const T& value) {
  if constexpr (std::same_as<T, bool>) {
    return value;
  } else if constexpr (std::same_as<T, char>) {
    return std::string_view(&value, 1);
  } else if constexpr (std::signed_integral<T>) {
    return std::int64_t{value};
  } else if constexpr (std::unsigned_integral<T>) {
    return std::uint64_t{value};
  } else if constexpr (std::floating_point<T>) {
    return static_cast<double>(value);
  } else if constexpr (std::is_convertible_v<const T&, std::string_view>) {
    std::string_view text = value;
    return text;
  } else if constexpr (requires { value.to_text(); }) {
    return value.to_text();
  } else if constexpr (requires { to_text(value); }) {
    return to_text(value);
  } else if constexpr (requires { value.to_debug(); }) {
    return value.to_debug();
  } else if constexpr (requires { to_debug(value); }) {
    return to_debug(value);
  } else if constexpr (requires {
                         typename T::period;
                         value.count();
                       }) {
    constexpr auto nanoseconds = 1'000'000'000 / T::period::den * T::period::num;
    return duration_text(static_cast<std::int64_t>(value.count() * nanoseconds));
  } else if constexpr (requires {
                         { value.data() } -> std::convertible_to<const std::uint8_t*>;
                       }) {
    return bytes_text(value.data(), value.size());
  } else if constexpr (requires { std::string(value.message()); }) {
    return value.message();  // std::error_code
  } else if constexpr (requires { std::string(value.native()); }) {
    return std::string_view(value.native());  // std::filesystem::path
  } else if constexpr (requires { Value(logged(*value.begin())); }) {
    ListText list;
    for (const auto& element : value) list.add(Value(logged(element)));
    return std::move(list).take();
  }
}

}  // namespace detail

template <class T>
concept Loggable = requires(const T& value) { Value(detail::logged(value)); };

}  // namespace events
