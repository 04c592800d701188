#pragma once

#include "http/headers.h"
#include "record/record.h"

namespace dex {

// The headers of the answer to an HTTP test. They are only written: as a list of {"name", "value"}
// without the cookies that were set. A value that is no text has no such form, so that writers of
// test results use record::try_to_json().
struct DexResponseHeaders {
  http::HeaderMap headers;
  RECORD_VALUE(DexResponseHeaders);

  // Each name once, with the value "<REDACTED>".
  DexResponseHeaders redacted() const { return {.headers = headers.with_names_only()}; }
};

}  // namespace dex
