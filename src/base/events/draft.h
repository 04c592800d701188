// The parts that log lines and spans share while they are written.

#pragma once

#include <optional>
#include <type_traits>
#include <utility>

#include "events/call_site.h"
#include "events/value.h"

namespace events {

class Fields;

template <class T>
struct Debug {
  std::string to_text() const {
    if constexpr (requires { value.to_debug(); }) {
      return value.to_debug();
    } else {
      return to_debug(value);
    }
  }
  const T& value;
};

// Shows a value as its to_debug() does, though it has a to_text() too: with("error", debug(error)).
template <class T>
Debug<T> debug(const T& value) {
  return {value};
}

namespace detail {

// A text in the source, with a {} for each argument. Nothing else is known in braces: a number that
// needs a format of its own is formatted first.
template <std::size_t arguments>
struct Text {
  consteval Text(const char* literal) : text(literal) {
    std::size_t places = 0;
    for (const char* c = literal; *c; ++c) {
      if (c[0] == '{' && c[1] == '}') {
        ++places;
        ++c;
      } else if (*c == '{' || *c == '}') {
        throw "the only use of braces is {}";
      }
    }
    if (places != arguments) throw "there must be as many {} as arguments";
  }
  std::string_view text;
};

// Adds fields to what derives from it. The templates stay out of line, since there are thousands of
// log lines.
class WithFields {
 public:
  template <class Self, Loggable T>
  [[gnu::noinline]] Self&& with(this Self&& self, Text<0> name, const T& value) {
    self.add(name.text, Value(logged(value)));
    return std::forward<Self>(self);
  }
  // A value that is not set leaves no field.
  template <class Self, Loggable T>
  [[gnu::noinline]] Self&& with(this Self&& self, Text<0> name, const std::optional<T>& value) {
    if (value) self.add(name.text, Value(logged(*value)));
    return std::forward<Self>(self);
  }
};

}  // namespace detail
}  // namespace events
