// Messages in a stream: each behind its length (RFC 1035, 4.2.2).

#pragma once

#include <string>
#include <string_view>

#include "async/byte_stream.h"

namespace dns {

std::string framed(std::string_view message);
// If this is dropped while it waits, the stream may stand in the middle of a message.
async::Task<platform::Result<std::string>> read_framed(async::ByteReader* stream);

}  // namespace dns
