/*
 * Checks header text and cuts it into pieces without copying. The views that come back point into
 * the caller's text and must not outlive it. Lists are split at commas first and trimmed item by
 * item, and both the token search and the Content-Length check build on that.
 */
#include "http/field_syntax.h"

#include <algorithm>
#include <array>

#include "http/headers.h"
#include "text/ascii.h"
#include "text/number.h"

namespace http {
namespace {

// Filled at compile time. Entries from 128 up stay false, so no byte outside ASCII is part of a
// token.
constexpr auto token_characters = [] {
  std::array<bool, 256> table = {};
  for (unsigned char c = 0; c < 128; ++c) table[c] = text::is_alphanumeric(static_cast<char>(c));
  for (const unsigned char c : std::string_view("!#$%&'*+-.^_`|~")) table[c] = true;
  return table;
}();

}  // namespace

// char may be signed; without the cast, a byte above 127 could become a negative index.
bool is_token_character(char c) { return token_characters[static_cast<unsigned char>(c)]; }

bool is_token(std::string_view text) {
  return !text.empty() && std::ranges::all_of(text, is_token_character);
}

bool is_field_value(std::string_view bytes) {
  unsigned char has_control = 0;  // no early exit, so that the compiler looks at many bytes at once
  // Bytes from 0x80 up pass, which needs c to be unsigned: as negative numbers they would count as
  // less than a space.
  for (const unsigned char c : bytes) has_control |= (c < ' ' && c != '\t') || c == 0x7f;
  return has_control == 0;
}

std::string_view trim_blanks(std::string_view text) {
  text.remove_prefix(std::min(text.find_first_not_of(" \t"), text.size()));
  // If nothing but blanks was there, npos + 1 wraps to 0 and the result is empty.
  return text.substr(0, text.find_last_not_of(" \t") + 1);
}

std::vector<std::string_view> list_items(std::string_view value) {
  std::vector<std::string_view> items;
  for (;;) {
    const std::size_t comma = value.find(',');
    // Without a comma, substr takes the rest. "a,,b" gives three items, and an empty value gives
    // one empty item.
    items.push_back(trim_blanks(value.substr(0, comma)));
    if (comma == std::string_view::npos) return items;
    value.remove_prefix(comma + 1);
  }
}

bool lists(std::string_view value, std::string_view token) {
  return std::ranges::any_of(list_items(value), [&](std::string_view item) {
    return text::equal_ignoring_case(item, token);
  });
}

std::optional<std::uint64_t> content_length(const HeaderMap& headers) {
  std::optional<std::uint64_t> length;
  for (const HeaderValue& value : headers.values("content-length")) {
    for (std::string_view item : list_items(value.bytes())) {
      auto number = text::parse_natural(item);
      // "5, 5" gives 5, but "5, 6" gives nothing, just as a missing header does; callers cannot
      // tell these apart.
      if (!number || (length && length != number)) return std::nullopt;
      length = number;
    }
  }
  return length;
}

}  // namespace http
