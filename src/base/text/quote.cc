/*
 * Builds a double-quoted text in one pass over the bytes, escaping as it goes. Bytes of other
 * UTF-8 characters, and invalid ones, are copied as they are.
 */
#include "text/quote.h"

#include <charconv>
#include <cstdint>

namespace text {
namespace {

void append_escape(std::string& out, unsigned code_point) {
  char digits[8];
  char* end = std::to_chars(digits, std::end(digits), code_point, 16).ptr;
  out += "\\u{";
  out.append(digits, end);
  out += '}';
}

}  // namespace

std::string quoted(std::string_view text) {
  std::string out = "\"";
  out.reserve(text.size() + 2);
  for (std::size_t i = 0; i < text.size(); ++i) {
    auto byte = static_cast<std::uint8_t>(text[i]);
    // U+0080 to U+009F, the control characters beyond ASCII, are the byte 0xC2 and their own.
    auto next = static_cast<std::uint8_t>(i + 1 < text.size() ? text[i + 1] : 0);
    if (byte == '\n') {
      out += "\\n";
    } else if (byte == '\r') {
      out += "\\r";
    } else if (byte == '\t') {
      out += "\\t";
    } else if (byte == '"' || byte == '\\') {
      out += '\\';
      out += text[i];
    } else if (byte < 0x20 || byte == 0x7f) {
      append_escape(out, byte);
    } else if (byte == 0xc2 && next >= 0x80 && next <= 0x9f) {
      // The second byte equals the code point: 0xC2 0x85 is U+0085. It is used up here, so the
      // loop must skip it.
      append_escape(out, next);
      ++i;
    } else {
      out += text[i];
    }
  }
  out += '"';
  return out;
}

}  // namespace text
