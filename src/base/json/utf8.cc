/*
 * Measures one multi-byte UTF-8 character by its first byte, checking that the bytes after it
 * exist and belong to it.
 */
#include "json/utf8.h"

#include <cstdint>

namespace json {

std::size_t utf8_length(const char* at, const char* end) {
  auto byte = [&](std::size_t index) { return static_cast<std::uint8_t>(at[index]); };
  auto left = static_cast<std::size_t>(end - at);
  auto continues = [&](std::size_t index) { return (byte(index) & 0xc0) == 0x80; };

  std::uint8_t first = byte(0);
  // c0 and c1 could only begin overlong forms of ASCII, so the range starts at c2.
  if (first >= 0xc2 && first <= 0xdf) return left >= 2 && continues(1) ? 2 : 0;
  if (first >= 0xe0 && first <= 0xef) {
    if (left < 3 || !continues(1) || !continues(2)) return 0;
    bool overlong = first == 0xe0 && byte(1) < 0xa0;
    bool surrogate = first == 0xed && byte(1) >= 0xa0;
    return overlong || surrogate ? 0 : 3;
  }
  if (first >= 0xf0 && first <= 0xf4) {
    if (left < 4 || !continues(1) || !continues(2) || !continues(3)) return 0;
    bool overlong = first == 0xf0 && byte(1) < 0x90;
    // f4 90 80 80 would be 0x110000, one past the last code point.
    bool beyond_unicode = first == 0xf4 && byte(1) >= 0x90;
    return overlong || beyond_unicode ? 0 : 4;
  }
  return 0;
}

}  // namespace json
