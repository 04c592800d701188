#include "http/syntax_error.h"

namespace http {

std::string_view to_text(SyntaxError error) {
  switch (error) {
    case SyntaxError::method:
      return "invalid HTTP method";
    case SyntaxError::status_code:
      return "invalid status code";
    case SyntaxError::uri_character:
      return "invalid uri character";
    case SyntaxError::uri_scheme:
      return "invalid scheme";
    case SyntaxError::uri_authority:
      return "invalid authority";
    case SyntaxError::uri_format:
      return "invalid format";
    case SyntaxError::uri_too_long:
      return "uri too long";
    case SyntaxError::uri_empty:
      return "empty string";
    case SyntaxError::uri_scheme_too_long:
      return "scheme too long";
    case SyntaxError::header_name:
      return "invalid HTTP header name";
    case SyntaxError::header_value:
      return "failed to parse header value";
    case SyntaxError::header_text:
      return "failed to convert header to a str";
    case SyntaxError::too_many_headers:
      return "max size reached";
  }
  return "";
}

}  // namespace http
