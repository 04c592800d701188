#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>

#include "async/task.h"
#include "http/error.h"
#include "http/headers.h"

namespace http {

// A piece of a body. Its bytes stay until the body is asked for the next piece, or dropped.
using Chunk = std::span<const std::uint8_t>;

// Where a streamed body comes from: a connection, a file.
class BodySource {
 public:
  virtual ~BodySource() = default;

  // At least one byte, or none at the end. Not called again after the end or a failure.
  virtual async::Task<Result<Chunk>> next() = 0;
  virtual HeaderMap take_trailers() { return {}; }
};

// The body of a request or of a response: bytes in memory, or a stream that is read as it comes.
// One task at a time reads it, and does not move it meanwhile. Dropping the body of a response
// before its end cancels the exchange.
//
//   Chunk chunk = CO_TRY(co_await response.body.next());
class Body {
 public:
  Body() = default;  // empty
  Body(std::string bytes);
  explicit Body(std::span<const std::uint8_t> bytes);
  explicit Body(std::unique_ptr<BodySource> source, std::optional<std::uint64_t> size = {});

  // The size of the whole body, if that is known in advance.
  std::optional<std::uint64_t> size() const { return size_; }
  // The whole content, unless the body is streamed.
  std::optional<Chunk> in_memory() const;
  // A copy, to send the body once more. Nothing for a stream, which can only be sent once.
  std::optional<Body> copy() const;

  // Empty at the end, and from then on; a failure stays too. The body of a response has lost
  // nothing when this is dropped while it waits.
  async::Task<Result<Chunk>> next();
  // Fails with the kind `body` if there are more bytes than `limit`.
  async::Task<Result<std::string>> read_to_end(std::size_t limit);
  // The fields that followed the body. They are there once it has ended.
  const HeaderMap& trailers() const { return trailers_; }

 private:
  std::shared_ptr<const std::string> bytes_;
  std::unique_ptr<BodySource> source_;
  std::optional<std::uint64_t> size_ = 0;
  std::optional<Result<Chunk>> end_;  // the last answer, once it was given
  HeaderMap trailers_;
};

// Holds the body of a request to the length that its head has announced.
class AnnouncedLength {
 public:
  explicit AnnouncedLength(std::optional<std::uint64_t> length) : left_(length) {}

  // Counts a chunk, also the empty one at the end. Fails with body_write_aborted.
  Result<> count(Chunk chunk);

 private:
  std::optional<std::uint64_t> left_;
};

}  // namespace http
