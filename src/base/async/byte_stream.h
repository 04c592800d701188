// Streams of bytes, whatever carries them: a socket, a pipe, an encrypted connection, memory.
//
// One task at a time reads a stream and one at a time writes it; the two may differ. The stream
// outlives what they await.
//
// Reading loses nothing: when a read is dropped, or fails half way, the stream gets back what it
// had taken, and the next read begins with that. This holds for each read alone. A task that reads
// a header and then a body is kept in a PinnedTask when a select may interrupt it.
//
// A write_all that is dropped half way has sent a part of its bytes, and nobody knows how much.

#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "async/polled.h"
#include "async/task.h"
#include "platform/result.h"

namespace async {

class ByteReader {
 public:
  ByteReader() = default;
  ByteReader(ByteReader&&) noexcept = default;
  ByteReader& operator=(ByteReader&&) noexcept = default;
  virtual ~ByteReader() = default;

  // Completes with the number of bytes read, as soon as there are any; 0 at the end of the stream.
  auto read(std::span<std::uint8_t> buffer) {
    return polled([this, buffer](Waiter& waiter, Context& context) {
      return poll_read(buffer, waiter, context);
    });
  }
  // Fills the buffer. Fails with error::IoKind::unexpected_end if the stream is shorter.
  Task<platform::Result<>> read_exact(std::span<std::uint8_t> buffer);
  // Fails with std::errc::message_size if there are more bytes than `limit`.
  Task<platform::Result<std::string>> read_to_end(std::size_t limit);

  // The next read begins with these bytes.
  void put_back(std::span<const std::uint8_t> bytes);

  // For streams that stand on this one. Answers nothing while there are no bytes; the waiter is
  // woken when it is worth another try.
  std::optional<platform::Result<std::size_t>> poll_read(std::span<std::uint8_t> buffer,
                                                         Waiter& waiter, Context& context) noexcept;

 private:
  virtual std::optional<platform::Result<std::size_t>> poll_source(std::span<std::uint8_t> buffer,
                                                                   Waiter& waiter,
                                                                   Context& context) noexcept = 0;

  std::string returned_;
};

class ByteWriter {
 public:
  ByteWriter() = default;
  ByteWriter(ByteWriter&&) noexcept = default;
  ByteWriter& operator=(ByteWriter&&) noexcept = default;
  virtual ~ByteWriter() = default;

  Task<platform::Result<>> write_all(std::span<const std::uint8_t> bytes);
  Task<platform::Result<>> write_all(std::string_view bytes);
  // Ends what is written: the peer reads all of it, and then the end. Reading goes on.
  auto shutdown() {
    return polled(
        [this](Waiter& waiter, Context& context) { return poll_shutdown(waiter, context); });
  }

  // For streams that stand on this one. All answer nothing when they have to wait, and the waiter
  // is woken when it is worth another try.

  // Takes some of the bytes, at least one. Some streams keep them until they are flushed.
  virtual std::optional<platform::Result<std::size_t>> poll_write(
      std::span<const std::uint8_t> bytes, Waiter& waiter, Context& context) noexcept = 0;
  virtual std::optional<platform::Result<>> poll_flush(Waiter&, Context&) noexcept {
    return platform::Result<>();
  }
  virtual std::optional<platform::Result<>> poll_shutdown(Waiter& waiter,
                                                          Context& context) noexcept = 0;
};

class ByteStream : public ByteReader, public ByteWriter {};

}  // namespace async
