#pragma once

#include <fmt/core.h>

#include "text/displayable.h"

namespace text {
using Format = fmt::formatter<std::string_view>;
fmt::format_context::iterator write(std::string_view text, const Format& format,
                                    fmt::format_context& context);
}  // namespace text

// Lets fmt::format("{:>20}", value) take every type that has a text form. Only the files that
// format include this; all else in this module keeps fmt out of the headers.
template <text::Displayable T>
struct fmt::formatter<T, char> : text::Format {
  auto format(const T& value, format_context& context) const {
    return text::write(text::of(value), *this, context);
  }
};
