#pragma once

#include <string>
#include <string_view>

namespace text {

// `text` in double quotes as debug output shows it: the quote, the backslash and control characters
// are escaped, all else stays readable.
std::string quoted(std::string_view text);

}  // namespace text
