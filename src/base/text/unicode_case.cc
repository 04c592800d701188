/*
 * Lowers text character by character: single bytes go through the ASCII `to_lower`, longer
 * characters through utf8proc, save one that is handled here.
 */
#include "text/unicode_case.h"

#include <utf8proc.h>

#include <algorithm>

#include "text/ascii.h"
#include "text/utf8.h"

namespace text {

std::string to_lower_unicode(std::string_view text) {
  std::string lower;
  lower.reserve(text.size());
  while (!text.empty()) {
    std::size_t size = character_size(text);
    // The size is 0 for invalid UTF-8; taking one byte then keeps the loop moving and leaves that
    // byte to the ASCII branch.
    std::string_view character = text.substr(0, std::max<std::size_t>(size, 1));
    text.remove_prefix(character.size());
    if (character.size() == 1) {
      lower += to_lower(character[0]);
    } else if (character == "\u0130") {
      lower += "i\u0307";  // the only letter that becomes two
    } else {
      auto small = utf8proc_tolower(static_cast<utf8proc_int32_t>(code_point(character)));
      append_character(lower, static_cast<char32_t>(small));
    }
  }
  return lower;
}

}  // namespace text
