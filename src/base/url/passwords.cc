#include "url/passwords.h"

#include <string_view>

namespace url {

std::string without_passwords(std::string text) {
  constexpr std::string_view slashes = "/\\";
  constexpr std::string_view ends_authority("/\\?#\"'<> \t\r\n\0", 14);
  constexpr std::string_view shown = "REDACTED";

  for (std::size_t at = 0; (at = text.find(':', at)) != text.npos;) {
    const std::size_t begin = text.find_first_not_of(slashes, ++at);
    if (begin == text.npos) break;
    if (begin < at + 2) continue;
    const std::size_t end = std::min(text.find_first_of(ends_authority, begin), text.size());
    const std::string_view authority = std::string_view(text).substr(begin, end - begin);
    at = begin;
    const std::size_t user_end = authority.rfind('@');
    const std::size_t colon = authority.find(':');
    if (user_end == authority.npos || colon >= user_end) continue;
    text.replace(begin + colon + 1, user_end - colon - 1, shown);
    at = begin + colon + 1 + shown.size();
  }
  return text;
}

}  // namespace url
