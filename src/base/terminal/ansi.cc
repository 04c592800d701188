/*
 * Puts styles round a text, and takes styles or control characters out of one. The functions for
 * styles share between(), which writes an on and an off sequence. without_controls() lets the
 * sequences listed in `styles` through whole and judges everything else one character at a time.
 */
#include "terminal/ansi.h"

#include <unistd.h>

#include "text/utf8.h"

namespace terminal {
namespace {

constexpr std::string_view introducer = "\x1b[";
// Has to list each code that the functions below write, or without_controls() would break their
// output. None is the beginning of another, so their order does not matter.
constexpr std::string_view styles[] = {"1m", "22m", "4m", "24m", "34m", "39m"};

// The size of the style that the text begins with, or 0.
std::size_t style_size(std::string_view text) {
  if (!text.starts_with(introducer)) return 0;
  text.remove_prefix(introducer.size());
  for (std::string_view style : styles)
    if (text.starts_with(style)) return introducer.size() + style.size();
  return 0;
}

std::string between(std::string_view on, std::string_view text, std::string_view off) {
  return std::string(introducer).append(on).append(text).append(introducer).append(off);
}

}  // namespace

AnsiConfig AnsiConfig::current_process() {
  return {.output = isatty(STDOUT_FILENO) == 1, .error = isatty(STDERR_FILENO) == 1};
}

// The off codes end one kind of style each instead of resetting all, so bold text can stand inside
// underlined or blue text.
std::string bold(std::string_view text) { return between("1m", text, "22m"); }
std::string underlined(std::string_view text) { return between("4m", text, "24m"); }
std::string blue(std::string_view text) { return between("34m", text, "39m"); }

std::string without_styles(std::string_view text) {
  std::string plain;
  for (;;) {
    // Without another introducer `start` is npos: substr() then takes all that is left, find()
    // gives npos too, and the loop ends.
    const std::size_t start = text.find(introducer);
    plain += text.substr(0, start);
    const std::size_t end = text.find('m', start);
    if (end == text.npos) return plain;
    text.remove_prefix(end + 1);
  }
}

std::string without_controls(std::string_view text) {
  const std::string valid = text::lossy_utf8(text);
  std::string safe;
  for (std::string_view rest = valid; !rest.empty();) {
    std::size_t size = style_size(rest);
    const bool is_style = size > 0;
    if (!is_style) size = text::character_size(rest);
    const std::string_view next = rest.substr(0, size);
    rest.remove_prefix(size);
    const bool is_kept =
        is_style || next == "\n" || next == "\t" || !is_control(text::code_point(next));
    safe += is_kept ? next : "\ufffd";
  }
  return safe;
}

}  // namespace terminal
