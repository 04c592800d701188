// Messages on the socket between the daemon and its clients, each a text: its length as 8 bytes,
// least significant first, and then the message.

#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "async/byte_stream.h"
#include "async/unix_socket.h"
#include "error/io_error.h"

namespace ipc_socket {

// For one task at a time.
class FramedRead {
 public:
  explicit FramedRead(std::shared_ptr<async::ByteReader> stream) : stream_(std::move(stream)) {}

  // Reads a message into the start of the buffer and returns its length: 0 at the end of the
  // stream, and for an empty message. One that is longer than the buffer is an error, after which
  // the stream is of no more use. A read that is dropped has taken nothing.
  async::Task<error::IoResult<std::size_t>> read_framed(std::span<char> buffer);

  // Only the length of the message that read_framed() will read next, for those who choose their
  // buffer by it. More than `limit` is the same error.
  async::Task<error::IoResult<std::size_t>> next_length(std::size_t limit);

 private:
  std::shared_ptr<async::ByteReader> stream_;
  std::optional<std::uint64_t> length_;  // of the message whose header has been read
};

// For one task at a time.
class FramedWrite {
 public:
  explicit FramedWrite(std::shared_ptr<async::ByteWriter> stream) : stream_(std::move(stream)) {}

  // The next write finishes one that was dropped, so that the peer gets whole messages.
  async::Task<error::IoResult<>> write_framed(std::string_view message) {
    return write(frame(message));
  }

 private:
  static std::vector<std::uint8_t> frame(std::string_view message);
  async::Task<error::IoResult<>> write(std::vector<std::uint8_t> frame);
  async::Task<error::IoResult<>> finish_frame();

  std::shared_ptr<async::ByteWriter> stream_;
  std::vector<std::uint8_t> frame_;  // the one that is being written
  std::size_t written_ = 0;          // of its bytes
};

// The halves may belong to different tasks. The connection is closed when both have gone.
struct FramedDuplex {
  FramedRead reader;
  FramedWrite writer;
};
FramedDuplex split_framed_duplex(async::UnixStream stream);

}  // namespace ipc_socket
