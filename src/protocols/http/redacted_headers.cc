#include "http/redacted_headers.h"

#include "record/describe.h"

namespace http {

DESCRIBE_RECORD(RedactedHeaders) { record.field("headers", headers).flattened(); }

}  // namespace http
