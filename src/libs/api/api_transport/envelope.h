// The JSON envelope around every answer of the device API.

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

// Reads an answer with a successful status. It counts as a success whatever its body says.
std::expected<ApiResult, json::Error> read_envelope(std::string_view body);

// Reads the first error of any other answer, if there is a readable one.
std::optional<api_request::VaylApiErrorMessage> read_first_error(std::string_view body);

}  // namespace api_transport
