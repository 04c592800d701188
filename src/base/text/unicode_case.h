#pragma once

#include <string>
#include <string_view>

namespace text {

// Lower case in every script, for names that people typed. A capital sigma becomes the one within
// words, also at their end. Bytes that are not UTF-8 stay.
std::string to_lower_unicode(std::string_view text);

}  // namespace text
