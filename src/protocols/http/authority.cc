/*
 * Checks an authority in one pass from left to right and reports only success or one of two
 * errors; nothing is decoded or changed. The URI form cuts off a user and hands the rest to the
 * header form, which finds where the host ends and then judges what follows as the port.
 */
#include "http/authority.h"

#include <algorithm>

#include "ip/address.h"
#include "text/ascii.h"

namespace http {
namespace {

constexpr auto npos = std::string_view::npos;
constexpr std::unexpected invalid(AuthorityError::InvalidAuthority);

bool is_hex_digit(char c) {
  return text::is_digit(c) || (text::to_lower(c) >= 'a' && text::to_lower(c) <= 'f');
}

bool is_plain(char c) {
  return text::is_alphanumeric(c) || std::string_view("-._~!$&'()*+,;=:").contains(c);
}

// A user, or a host that has no colon.
bool is_name(std::string_view text) {
  // Each step drops one character, also after an escape: "%2F" passes by its '%', then '2' and 'F'
  // pass as plain.
  for (; !text.empty(); text.remove_prefix(1)) {
    const bool is_escape =
        text.size() >= 3 && text[0] == '%' && is_hex_digit(text[1]) && is_hex_digit(text[2]);
    if (!is_escape && !is_plain(text[0])) return false;
  }
  return true;
}

// Whether brackets may hold `text`: an IPv6 address, or "v", a version, a dot and an address.
bool is_literal(std::string_view text) {
  // The colon is required because an IPv4 address would parse too, and may not stand in brackets.
  if (!text.starts_with('v')) return text.contains(':') && ip::Address::from_text(text);
  const std::size_t dot = text.find('.');
  // In "v1f.a:b" the dot is at 3, so the version is "1f" and the address "a:b"; dot > 1 refuses an
  // empty version.
  return dot != npos && dot > 1 && dot + 1 < text.size() &&
         std::ranges::all_of(text.substr(1, dot - 1), is_hex_digit) &&
         std::ranges::all_of(text.substr(dot + 1), is_plain);
}

}  // namespace

std::string_view to_text(AuthorityError error) {
  return error == AuthorityError::AuthorityMissing ? "authority missing" : "invalid authority";
}

std::expected<void, AuthorityError> validate_authority_header_rfc3986(std::string_view text) {
  if (text.empty() || text.starts_with(':'))
    return std::unexpected(AuthorityError::AuthorityMissing);
  // Without a colon, find gives npos, the largest size, and min takes the whole text.
  std::size_t host_size = std::min(text.find(':'), text.size());
  if (text.starts_with('[')) {
    const std::size_t bracket = text.find(']');
    if (bracket == npos || !is_literal(text.substr(1, bracket - 1))) return invalid;
    // Replaces the size found above, which ended at the first colon inside the brackets.
    host_size = bracket + 1;
  } else if (!is_name(text.substr(0, host_size))) {
    return invalid;
  }
  const std::string_view port = text.substr(host_size);
  // The grammar allows no digits after the colon, as in "a:", and sets no bound to the number.
  if (port.empty() || (port[0] == ':' && std::ranges::all_of(port.substr(1), text::is_digit)))
    return {};
  return invalid;
}

std::expected<void, AuthorityError> validate_uri_authority_rfc3986(std::string_view text) {
  // The first '@' ends the user. A second one stays in the host, where is_name refuses it.
  if (const std::size_t at = text.find('@'); at != npos) {
    if (!is_name(text.substr(0, at))) return invalid;
    text.remove_prefix(at + 1);
  }
  return validate_authority_header_rfc3986(text);
}

}  // namespace http
