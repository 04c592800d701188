// The grammar of header fields that all versions of HTTP share (RFC 9110, section 5).

#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

namespace http {

class HeaderMap;

bool is_token_character(char c);
bool is_token(std::string_view text);
bool is_field_value(std::string_view bytes);

// Without spaces and tabs at its ends.
std::string_view trim_blanks(std::string_view text);
// The items between the commas, trimmed. Empty items count.
std::vector<std::string_view> list_items(std::string_view value);
// Whether one of the items is `token`, in any letter case.
bool lists(std::string_view value, std::string_view token);

// Empty unless there is a Content-Length, and all its values and their items are one number.
std::optional<std::uint64_t> content_length(const HeaderMap& headers);

}  // namespace http
