#pragma once

#include <string>
#include <string_view>

namespace url {

// For logs: the text with "REDACTED" in place of the password and the query of each URL in it. The
// text may be JSON, whose slashes may be escaped.
std::string without_passwords(std::string text);

// For people who may know which page it is, but not open it: a URL without user, query and
// fragment. It may lack its scheme.
std::string without_secrets(std::string_view url);

}  // namespace url
