#pragma once

#include <optional>
#include <string>

#include "http/message.h"
#include "http1/framing.h"
#include "http1/options.h"

namespace http1 {

// Decides how a body of this size, known or not, is sent, and makes the headers say so.
Framing frame_request(http::RequestHead& head, std::optional<std::uint64_t> body_size);

// The request line, the headers and the empty line. The target keeps the form that its URI has.
std::string encode_head(const http::RequestHead& head, const Options& options);

}  // namespace http1
