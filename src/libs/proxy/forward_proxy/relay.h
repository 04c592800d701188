// Carrying bytes between a client and its target, both ways at once. The streams outlive the tasks.
//
//   has no more to say     the other is told so, and may go on
//   the target refuses     what the client still sends is dropped, so that the answer arrives
//   any other failure      both ways end, and the client's connection is to be reset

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
