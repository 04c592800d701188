// Two connected streams in memory, for tests of whatever speaks over a ByteStream.

#pragma once

#include <memory>
#include <utility>

#include "async/byte_stream.h"

namespace async {

// Two connected streams: one reads what the other writes. Each holds `capacity` bytes for its
// reader; then its writer waits. Dropping one is like closing a socket.
std::pair<std::unique_ptr<ByteStream>, std::unique_ptr<ByteStream>> memory_streams(
    std::size_t capacity = 65536);

}  // namespace async
