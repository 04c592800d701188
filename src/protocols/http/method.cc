#include "http/method.h"

#include <algorithm>

#include "text/ascii.h"

namespace http {
namespace {

bool is_method_character(char c) {
  return text::is_alphanumeric(c) || std::string_view("!*+-.^_`|~").contains(c);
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

bool Method::is_idempotent() const {
  return text_ == "GET" || text_ == "HEAD" || text_ == "PUT" || text_ == "DELETE" ||
         text_ == "OPTIONS" || text_ == "TRACE";
}

}  // namespace http
