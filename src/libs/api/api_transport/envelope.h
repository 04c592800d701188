// What the device API wraps its answers in.

#pragma once

#include <expected>
#include <optional>
#include <string_view>

#include "api_request/api_request_error.h"
#include "api_request/pages.h"
#include "json/value.h"

namespace api_transport {

struct ApiResult {
  json::Value result;  // null when there is none
  std::optional<api_request::PageResponseInfo> page = {};
};

// Of an answer whose status is a success; then it is one, whatever its body says.
std::expected<ApiResult, json::Error> read_envelope(std::string_view body);

// Of any other answer: the first of its errors, if they can be read.
std::optional<api_request::VaylApiErrorMessage> read_first_error(std::string_view body);

}  // namespace api_transport
