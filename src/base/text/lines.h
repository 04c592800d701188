#pragma once

#include <string>
#include <string_view>

// Whole lines of reports and files.
namespace text {

// `bytes` as UTF-8 that ends with a line feed.
std::string with_trailing_newline(std::string_view bytes);

// A title in a box of three lines. Its width counts bytes.
std::string draw_rectangle_with_text(std::string_view text);

}  // namespace text
