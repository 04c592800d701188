#pragma once

#include <expected>
#include <string>
#include <string_view>

#include "json/value.h"

namespace registration {

// What a JSON web token (RFC 7519) says. Its signature is not read: that is for the service to do.
struct JwtParts {
  json::Value header;
  json::Value claims;

  static std::expected<JwtParts, std::string> of(std::string_view token);
};

}  // namespace registration
