#pragma once

#include <memory>
#include <vector>

#include "async/byte_stream.h"
#include "http/body.h"

namespace http1 {

// The stream of a connection, and what was read from it and not yet used.
class Transport {
 public:
  explicit Transport(std::unique_ptr<async::ByteStream> stream) : stream_(std::move(stream)) {}

  // Reads once and adds to `unread`, whose bytes may move. Completes with their number, 0 at the
  // end of the stream. Loses nothing when it is dropped.
  async::Task<platform::Result<std::size_t>> fill();

  async::ByteStream& stream() { return *stream_; }
  // Gives the stream to another protocol, whose first read gets the unread bytes.
  std::unique_ptr<async::ByteStream> release() &&;

  http::Chunk unread;  // whoever uses bytes takes them from its front

 private:
  static constexpr std::size_t least_read = 8192;
  static constexpr std::size_t largest_read = 262144;

  std::unique_ptr<async::ByteStream> stream_;
  std::vector<std::uint8_t> buffer_;
  std::size_t read_size_ = least_read;  // grows while reads fill it
};

}  // namespace http1
