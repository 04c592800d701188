#pragma once

#include "url/url.h"

namespace url {

// The host in its one written form. That of a web address may be a name or an IPv4 address, which
// is read in all the forms that the C library takes; others are kept as they are.
std::expected<std::string, SyntaxError> parse_host(std::string_view text, bool is_web);

}  // namespace url
