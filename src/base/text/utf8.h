#pragma once

#include <string>
#include <string_view>

namespace text {

bool is_utf8(std::string_view bytes);

// The size of the character that `bytes`, which are not empty, begin with; 0 if they are no UTF-8.
std::size_t character_size(std::string_view bytes);

// The code point of one character, which is valid UTF-8.
char32_t code_point(std::string_view character);

// `bytes` as UTF-8: a U+FFFD stands for each sequence that is not, cut as the Unicode standard
// recommends: the longest part that could have begun a character is one sequence.
std::string lossy_utf8(std::string_view bytes);

// `c` is a character: at most U+10FFFF and no surrogate.
void append_character(std::string& text, char32_t c);

}  // namespace text
