#include "terminal/ansi.h"

#include <unistd.h>

namespace terminal {
namespace {

constexpr std::string_view introducer = "\x1b[";

std::string between(std::string_view on, std::string_view text, std::string_view off) {
  return std::string(introducer).append(on).append(text).append(introducer).append(off);
}

}  // namespace

AnsiConfig AnsiConfig::current_process() {
  return {.output = isatty(STDOUT_FILENO) == 1, .error = isatty(STDERR_FILENO) == 1};
}

std::string bold(std::string_view text) { return between("1m", text, "22m"); }
std::string underlined(std::string_view text) { return between("4m", text, "24m"); }
std::string blue(std::string_view text) { return between("34m", text, "39m"); }

std::string without_styles(std::string_view text) {
  std::string plain;
  for (;;) {
    const std::size_t start = text.find(introducer);
    plain += text.substr(0, start);
    const std::size_t end = text.find('m', start);
    if (end == text.npos) return plain;
    text.remove_prefix(end + 1);
  }
}

}  // namespace terminal
