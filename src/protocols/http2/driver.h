#pragma once

#include <memory>

#include "async/byte_stream.h"
#include "http2/shared_engine.h"

namespace http2 {

// Moves bytes between the engine and the transport until the engine has closed. Dropping the task
// closes it too.
async::Task<> drive(std::shared_ptr<SharedEngine> shared,
                    std::unique_ptr<async::ByteStream> transport, std::size_t max_frame_size);

}  // namespace http2
