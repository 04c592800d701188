#pragma once

#include <string_view>

namespace text {

// `text` without the white space at both ends, in the sense of Unicode: also no-break spaces, line
// separators and the like.
std::string_view trim(std::string_view text);

}  // namespace text
