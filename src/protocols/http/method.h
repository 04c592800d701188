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

  static Method get() { return {}; }
  static Method head() { return Method("HEAD"); }
  static Method post() { return Method("POST"); }
  static Method put() { return Method("PUT"); }
  static Method patch() { return Method("PATCH"); }
  static Method delete_() { return Method("DELETE"); }
  static Method options() { return Method("OPTIONS"); }
  static Method connect() { return Method("CONNECT"); }

  // Sending it twice does what sending it once does (RFC 9110, section 9.2.2).
  bool is_idempotent() const;

  const std::string& to_text() const { return text_; }
  static std::expected<Method, SyntaxError> from_text(std::string_view text);

  bool operator==(const Method&) const = default;

 private:
  explicit Method(std::string_view text) : text_(text) {}

  std::string text_ = "GET";
};

}  // namespace http
