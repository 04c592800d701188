#pragma once

#include <expected>
#include <string>
#include <string_view>

#include "json/value.h"

namespace registration {

// The content of a JSON web token (RFC 7519). The signature is not checked; only the service can do
// that.
struct JwtParts {
  json::Value header;
  json::Value claims;

  static std::expected<JwtParts, std::string> of(std::string_view token);
};

}  // namespace registration
