#pragma once

#include "plist/plist.h"

// The readers of the three forms; parse() chooses between them.
namespace plist {

std::expected<Value, Error> parse_xml(std::string_view text);
std::expected<Value, Error> parse_binary(std::string_view bytes);
std::expected<Value, Error> parse_old_text(std::string_view text);

// Why the text could not be read any further than `place`.
std::unexpected<Error> error_at(std::string_view text, std::size_t place, std::string message);

// The text as a value, if it is one.
Value text_value(std::string text);

inline constexpr Unreadable nested_too_deeply{"nested too deeply"};

}  // namespace plist
