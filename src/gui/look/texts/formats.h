#pragma once

#include <string>
#include <string_view>

#include "timing/date_time.h"

// Numbers and moments as the people of a locale ("de", "zh_TW") write them.
namespace texts::formats {

std::string decimal(std::string_view locale, double value);  // with up to three decimals
std::string decimal(std::string_view locale, double value, int decimals);

// In the time zone of the machine, which may have changed since the last call. A skeleton lists
// what to show, and the locale says in which order and form: "yMd", "yMMMd", "jm".
std::string moment(std::string_view locale, std::string_view skeleton, timing::WallTime moment);

bool is_right_to_left(std::string_view locale);

}  // namespace texts::formats
