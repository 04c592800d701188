// The escape sequences by which a terminal shows styles, and where they may be written.

#pragma once

#include <string>
#include <string_view>

namespace terminal {

struct AnsiConfig {
  bool output = false;
  bool error = false;

  // For each of the two standard streams, whether it is a terminal. No variable of the environment
  // has a say.
  static AnsiConfig current_process();
  static AnsiConfig of(bool no_color) { return no_color ? AnsiConfig() : current_process(); }
};

std::string bold(std::string_view text);
std::string underlined(std::string_view text);
std::string blue(std::string_view text);
// Takes those three out again.
std::string without_styles(std::string_view text);

// For texts with words of others, which could give the terminal orders: a U+FFFD stands for each
// control character but line feeds and tabs. The styles above stay.
std::string without_controls(std::string_view text);
// Whether this is a control character of C0 or C1, or DEL.
constexpr bool is_control(char32_t c) { return c < 0x20 || (c >= 0x7f && c < 0xa0); }

// Clears the line that the cursor is in, so that the next text replaces it.
inline constexpr std::string_view restart_line = "\r\x1b[2K";

}  // namespace terminal
