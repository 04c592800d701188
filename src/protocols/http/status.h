#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>

#include "http/syntax_error.h"

namespace http {

// A number from 100 to 999.
class StatusCode {
 public:
  constexpr explicit StatusCode(std::uint16_t number = 200) : number_(number) {}
  static std::expected<StatusCode, SyntaxError> from_text(std::string_view digits);

  std::uint16_t number() const { return number_; }
  bool is_informational() const { return number_ / 100 == 1; }
  bool is_success() const { return number_ / 100 == 2; }
  bool is_redirection() const { return number_ / 100 == 3; }
  bool is_client_error() const { return number_ / 100 == 4; }
  bool is_server_error() const { return number_ / 100 == 5; }

  std::optional<std::string_view> canonical_reason() const;
  std::string to_text() const;  // "404 Not Found"
  std::string to_debug() const { return std::to_string(number_); }

  bool operator==(const StatusCode&) const = default;
  bool operator==(int number) const { return number_ == number; }

 private:
  std::uint16_t number_;
};

}  // namespace http
