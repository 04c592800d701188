// The ends of a request as the bodies and streams that all versions of HTTP have.

#pragma once

#include "async/byte_stream.h"
#include "corvel_async/h3_controller.h"
#include "http/body.h"

namespace http3 {

http::Body response_body(corvel_async::RequestStream stream, std::optional<std::uint64_t> size);

// Reading fails with `connection_reset` when the peer resets the stream and `connection_aborted`
// when the connection ends, writing with `broken_pipe`.
std::unique_ptr<async::ByteStream> upgraded_stream(corvel_async::ResponseReader reader,
                                                   corvel_async::BodyWriter writer);

// Aborts the request if the body fails.
async::Task<> send_http_body(http::Body body, corvel_async::BodyWriter writer);

}  // namespace http3
