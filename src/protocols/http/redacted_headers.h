#pragma once

#include "http/headers.h"

namespace http {

// Headers as a record that logs as `RedactedHeaders { headers: "<redacted>" }`. Its JSON form is
// that of the map.
struct RedactedHeaders {
  HeaderMap headers;
  RECORD(RedactedHeaders);

  // Each value becomes "<REDACTED>".
  RedactedHeaders redacted() const { return {.headers = headers.with_values_redacted()}; }
};

}  // namespace http
