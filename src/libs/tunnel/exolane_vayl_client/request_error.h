#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "http/status.h"

namespace exolane_vayl_client {

// The meaning of the status with which the edge refuses a request.
struct RequestError {
  enum Kind : std::uint8_t { NotFound, RequestTooLarge, BadSchemaVersion, OtherStatus } kind;
  http::StatusCode status;

  static std::optional<RequestError> from_status(std::uint16_t number);  // none if that is none
  std::string to_text() const;
};

}  // namespace exolane_vayl_client
