#pragma once

#include "async/byte_stream.h"
#include "error/error.h"
#include "ip/socket_address.h"

namespace http_client {

// Asks the proxy at the other end of the stream, which wants no login, to connect to `target`
// (RFC 1928). Afterwards the stream leads there.
async::Task<error::Result<>> socks5_connect(async::ByteStream* proxy, ip::SocketAddress target);

}  // namespace http_client
