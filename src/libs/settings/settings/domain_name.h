#pragma once

#include <string>
#include <string_view>

namespace settings {

// A domain as it is compared: without white space around it and dots at its end, in lower case.
std::string normalize_domain(std::string_view domain);

}  // namespace settings
