/*
 * Builds whole reads and writes out of polls that may move only a part of the bytes. A read takes
 * returned bytes before it asks the source. The two looping reads keep their progress in a guard
 * that hands it back when they fail or are dropped, and disarm it just before they succeed.
 * Writing loops until no bytes are left, then flushes once.
 */
#include "async/byte_stream.h"

#include <algorithm>

#include "error/io_error.h"
#include "error/try.h"

namespace async {

namespace {

// Bytes that a read has taken from the stream. They go back unless the read hands them over.
struct Unfinished {
  ByteReader& reader;
  std::span<const std::uint8_t> bytes;

  ~Unfinished() { reader.put_back(bytes); }
};

std::span<std::uint8_t> bytes_of(std::string& text) {
  return {reinterpret_cast<std::uint8_t*>(text.data()), text.size()};
}

}  // namespace

// These go in front of what is there already: a read that took only some of the returned bytes
// must give them back ahead of the rest.
void ByteReader::put_back(std::span<const std::uint8_t> bytes) {
  returned_.insert(returned_.begin(), bytes.begin(), bytes.end());
}

std::optional<platform::Result<std::size_t>> ByteReader::poll_read(std::span<std::uint8_t> buffer,
                                                                   Waiter& waiter,
                                                                   Context& context) noexcept {
  if (returned_.empty()) return poll_source(buffer, waiter, context);
  std::size_t count = std::min(buffer.size(), returned_.size());
  std::copy_n(returned_.begin(), count, buffer.begin());
  returned_.erase(0, count);
  return count;
}

Task<platform::Result<>> ByteReader::read_exact(std::span<std::uint8_t> buffer) {
  Unfinished filled{*this, buffer.first(0)};
  while (filled.bytes.size() < buffer.size()) {
    auto count = CO_TRY(co_await read(buffer.subspan(filled.bytes.size())));
    if (count == 0) co_return std::unexpected(error::IoKind::unexpected_end);
    filled.bytes = buffer.first(filled.bytes.size() + count);
  }
  filled.bytes = {};
  co_return {};
}

Task<platform::Result<std::string>> ByteReader::read_to_end(std::size_t limit) {
  constexpr std::size_t least_room = 4096;
  std::string text;
  // Declared after the text it points into, so it is destroyed first, while those bytes still
  // exist.
  Unfinished filled{*this, {}};
  for (;;) {
    std::size_t size = filled.bytes.size();
    // Exactly `limit` bytes still succeed, as the next read then finds the end. With more, all
    // that was read goes back.
    if (size > limit) co_return std::unexpected(make_error_code(std::errc::message_size));
    // Leaves each read at least 4096 bytes of room: with 4096 filled and none free, the text grows
    // to 12288.
    if (text.size() - size < least_room) text.resize(2 * size + least_room);
    // The resize may have moved the text, so the guard must follow before the next await.
    filled.bytes = bytes_of(text).first(size);

    auto count = CO_TRY(co_await read(bytes_of(text).subspan(size)));
    if (count == 0) break;
    filled.bytes = bytes_of(text).first(size + count);
  }
  text.resize(filled.bytes.size());
  filled.bytes = {};
  co_return text;
}

Task<platform::Result<>> ByteWriter::write_all(std::span<const std::uint8_t> bytes) {
  while (!bytes.empty()) {
    auto count = CO_TRY(co_await polled([this, bytes](Waiter& waiter, Context& context) {
      return poll_write(bytes, waiter, context);
    }));
    bytes = bytes.subspan(count);
  }
  co_return co_await polled(
      [this](Waiter& waiter, Context& context) { return poll_flush(waiter, context); });
}

Task<platform::Result<>> ByteWriter::write_all(std::string_view bytes) {
  return write_all(std::span(reinterpret_cast<const std::uint8_t*>(bytes.data()), bytes.size()));
}

}  // namespace async
