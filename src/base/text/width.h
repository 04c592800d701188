#pragma once

#include <cstddef>
#include <string_view>

namespace text {

// The columns of a terminal that a line takes: two for a wide character, none for a combining one,
// and one for what stands in place of bytes that are no UTF-8.
std::size_t display_width(std::string_view line);

}  // namespace text
