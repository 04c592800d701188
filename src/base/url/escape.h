#pragma once

#include <string>
#include <string_view>

namespace url {

// `text` with a percent escape for control characters, for what is not ASCII, and for the
// characters in `special`.
std::string escape(std::string_view text, std::string_view special);
std::string unescape(std::string_view text);

}  // namespace url
