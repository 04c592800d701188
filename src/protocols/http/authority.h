// The grammar of an authority to the letter (RFC 3986, section 3.2). A Uri asks less of its own.

#pragma once

#include <cstdint>
#include <expected>
#include <string_view>

namespace http {

enum class AuthorityError : std::uint8_t { InvalidAuthority, AuthorityMissing };
std::string_view to_text(AuthorityError error);

// As a Host header has it: a host, and perhaps a port.
std::expected<void, AuthorityError> validate_authority_header_rfc3986(std::string_view text);
// As a URI has it: a user may stand before that.
std::expected<void, AuthorityError> validate_uri_authority_rfc3986(std::string_view text);

}  // namespace http
