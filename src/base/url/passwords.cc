/*
 * Takes secrets out of URLs that are to be shown. without_passwords searches free text for URLs
 * and replaces parts in place, moving its position along with each replacement; without_secrets
 * expects a single URL and cuts parts off.
 */
#include "url/passwords.h"

#include <algorithm>
#include <string_view>

namespace url {

std::string without_passwords(std::string text) {
  constexpr std::string_view slashes = "/\\";
  constexpr std::string_view ends_authority("/\\?#\"'<> \t\r\n\0", 13);
  constexpr std::string_view ends_url("\"'<> \t\r\n\0", 8);
  constexpr std::string_view shown = "REDACTED";

  for (std::size_t at = 0; (at = text.find(':', at)) != text.npos;) {
    const std::size_t begin = text.find_first_not_of(slashes, ++at);
    if (begin == text.npos) break;
    // Fewer than two slashes after the colon is no authority. Escaped slashes, as in "https:\/\/",
    // count because backslashes are skipped too.
    if (begin < at + 2) continue;
    const std::size_t end = std::min(text.find_first_of(ends_authority, begin), text.size());
    const std::string_view authority = std::string_view(text).substr(begin, end - begin);
    at = begin;
    // The last "@" ends the user, so a password may contain one: in a:b@c@host the part b@c is
    // replaced.
    const std::size_t user_end = authority.rfind('@');
    const std::size_t colon = authority.find(':');
    if (user_end != authority.npos && colon < user_end) {
      text.replace(begin + colon + 1, user_end - colon - 1, shown);
      at = begin + colon + 1 + shown.size();
    }
    const std::size_t url_end = std::min(text.find_first_of(ends_url, at), text.size());
    // Adding 1 turns "not found" into 0 and otherwise gives the first character after the "?".
    const std::size_t query = std::string_view(text).substr(0, url_end).find('?', at) + 1;
    if (query == 0 || query == url_end) continue;
    // In JSON inside JSON the closing quote is written \", and its backslash must stay.
    const bool is_escaped = url_end < text.size() && text[url_end - 1] == '\\';
    text.replace(query, url_end - is_escaped - query, shown);
    at = query + shown.size();
  }
  return text;
}

std::string without_secrets(std::string_view url) {
  std::string shown(url.substr(0, url.find_first_of("?#")));
  const std::size_t slash = std::min(shown.find('/'), shown.size());
  const std::size_t begin = shown.compare(slash, 2, "//") == 0 ? slash + 2 : 0;
  const std::size_t user_end = shown.substr(0, shown.find('/', begin)).rfind('@');
  if (user_end != std::string::npos && user_end >= begin) shown.erase(begin, user_end + 1 - begin);
  return shown;
}

}  // namespace url
