#pragma once

#include <expected>
#include <string>
#include <string_view>

#include "http/syntax_error.h"

namespace http {

// The method of a request: a standard one or any other token. Letter case counts: "get" is not GET.
class Method {
 public:
  Method() = default;  // GET

  const std::string& to_text() const { return text_; }
  static std::expected<Method, SyntaxError> from_text(std::string_view text);

  bool operator==(const Method&) const = default;

 private:
  std::string text_ = "GET";
};

}  // namespace http
