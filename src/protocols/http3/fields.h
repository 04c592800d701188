// The heads of messages as lists of fields, and back (RFC 9114 section 4.3).

#pragma once

#include "corvel_h3/header.h"
#include "error/error.h"
#include "http/message.h"

namespace http3 {

corvel_h3::Headers request_fields(const http::RequestHead& request);
error::Result<http::ResponseHead> h3_response_to_http_response(const corvel_h3::Headers& fields);

corvel_h3::Headers to_fields(const http::HeaderMap& headers);
error::Result<http::HeaderMap> from_fields(std::span<const corvel_h3::Header> fields);

}  // namespace http3
