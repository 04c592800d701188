// Carrying bytes between a client and its target, both ways at once. When one of them has no more
// to say, the other is told so and may go on. The first failure ends both ways. The streams outlive
// the tasks.

#pragma once

#include "async/byte_stream.h"
#include "error/io_error.h"

namespace forward_proxy {

// Until both have ended.
async::Task<error::IoResult<>> relay(async::ByteStream* client, async::ByteStream* upstream);

// One request of plain HTTP and its response. True when the client has begun another, which may be
// for another host: nothing of it has been taken, and the upstream owes nothing. Else both have
// ended.
async::Task<error::IoResult<bool>> relay_http_exchange(async::ByteStream* client,
                                                       async::ByteStream* upstream);

}  // namespace forward_proxy
