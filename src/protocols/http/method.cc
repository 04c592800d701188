#include "http/method.h"

#include <algorithm>

namespace http {
namespace {

bool is_method_character(char c) {
  return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') ||
         std::string_view("!*+-.^_`|~").contains(c);
}

}  // namespace

std::expected<Method, SyntaxError> Method::from_text(std::string_view text) {
  if (text.empty() || !std::ranges::all_of(text, is_method_character)) {
    return std::unexpected(SyntaxError::method);
  }
  Method method;
  method.text_ = text;
  return method;
}

}  // namespace http
