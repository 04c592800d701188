#pragma once

#include <cstdint>
#include <string_view>

namespace http {

// Why a text is no part of an HTTP message.
enum class SyntaxError : std::uint8_t {
  method,
  status_code,
  uri_character,
  uri_scheme,
  uri_authority,
  uri_format,
  uri_too_long,
  uri_empty,
  uri_scheme_too_long,
  header_name,
  header_value,
  header_text,  // the value is no text for people
  too_many_headers,
};
std::string_view to_text(SyntaxError error);

}  // namespace http
