#pragma once

#include <string>

namespace url {

// For logs: the text with "REDACTED" in place of the password of each URL in it. The text may be
// JSON, whose slashes may be escaped.
std::string without_passwords(std::string text);

}  // namespace url
