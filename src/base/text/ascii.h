#pragma once

#include <string>
#include <string_view>

// Letter case of protocol words: header names, host names, digits. Bytes beyond ASCII stay as they
// are.
namespace text {

constexpr char to_lower(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; }
constexpr char to_upper(char c) { return c >= 'a' && c <= 'z' ? static_cast<char>(c - 32) : c; }

std::string to_lower(std::string_view text);
std::string to_upper(std::string_view text);
bool equal_ignoring_case(std::string_view a, std::string_view b);

}  // namespace text
