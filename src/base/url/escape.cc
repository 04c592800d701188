/*
 * Writes bytes as percent escapes and reads them back, for the parts of a URL and for its query.
 */
#include "url/escape.h"

#include "text/number.h"

namespace url {

std::string escape(std::string_view text, std::string_view special) {
  constexpr std::string_view digits = "0123456789ABCDEF";
  std::string escaped;
  for (char c : text) {
    auto byte = static_cast<unsigned char>(c);
    // A "%" stays as it is unless `special` names it, so text that is already escaped is not
    // escaped twice.
    if (byte >= 0x20 && byte < 0x7f && !special.contains(c)) {
      escaped += c;
    } else {
      escaped += {'%', digits[byte >> 4], digits[byte & 15]};
    }
  }
  return escaped;
}

std::string unescape(std::string_view text) {
  std::string plain;
  for (std::size_t i = 0; i < text.size(); ++i) {
    // A "%" without two characters behind it, or with two that are no hexadecimal number, is kept
    // as text.
    if (text[i] == '%' && i + 2 < text.size()) {
      if (auto byte = text::parse_natural(text.substr(i + 1, 2), 16)) {
        plain += static_cast<char>(*byte);
        i += 2;
        continue;
      }
    }
    plain += text[i];
  }
  return plain;
}

}  // namespace url
