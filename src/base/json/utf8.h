#pragma once

#include <cstddef>

namespace json {

// The bytes of the character at `at` that is not ASCII, or 0 when no valid UTF-8 stands there.
std::size_t utf8_length(const char* at, const char* end);

}  // namespace json
