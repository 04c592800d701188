// Cursors over the bytes of a wire format: big-endian integers, byte strings, and the
// variable-length integers of QUIC (RFC 9000 section 16).
//
//   octets::ByteReader reader(payload);
//   std::uint64_t type = TRY(reader.get_varint());
//   octets::ByteReader value = TRY(reader.get_bytes_with_varint_length());
//
// A cursor does not own its buffer, and all views that it hands out point into that buffer. An
// operation that fails has changed nothing, except that a length which announced more bytes than
// there are stays consumed.

#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <expected>
#include <span>
#include <stdexcept>
#include <string_view>
#include <utility>
#include <vector>

namespace octets {

using Bytes = std::span<const std::uint8_t>;
using WritableBytes = std::span<std::uint8_t>;

struct BufferTooShortError {
  std::string_view to_text() const { return "BufferTooShortError"; }
  bool operator==(const BufferTooShortError&) const = default;
};

template <class T = void>
using Result = std::expected<T, BufferTooShortError>;

inline constexpr std::unexpected too_short{BufferTooShortError{}};

inline constexpr std::uint64_t max_varint = (std::uint64_t{1} << 62) - 1;

// The size of the shortest form of `value`, which is at most max_varint.
constexpr std::size_t varint_len(std::uint64_t value) {
  if (value < 1 << 6) return 1;
  if (value < 1 << 14) return 2;
  if (value < 1 << 30) return 4;
  if (value > max_varint) throw std::logic_error("value is too large for varint");
  return 8;
}

// The size of the variable-length integer that begins with this byte.
constexpr std::size_t varint_parse_len(std::uint8_t first) {
  return std::size_t{1} << (first >> 6);
}

class ByteReader;

// The reading that both cursors have in common.
template <class Byte, class Reader = ByteReader>
class Cursor {
 public:
  Cursor() = default;
  explicit Cursor(std::span<Byte> buffer) : data_(buffer.data()), size_(buffer.size()) {}

  std::size_t off() const { return offset_; }          // the bytes behind the cursor
  std::size_t cap() const { return size_ - offset_; }  // the bytes ahead of it
  std::size_t len() const { return size_; }
  std::span<Byte> buf() const { return {data_, size_}; }
  std::span<Byte> consumed() const { return {data_, offset_}; }  // read or written so far

  // The bytes from the current position to the end.
  Bytes as_ref() const { return {data_ + offset_, cap()}; }
  std::vector<std::uint8_t> to_vec() const { return {data_ + offset_, data_ + size_}; }

  Result<std::uint8_t> peek_u8() const {
    if (cap() == 0) return too_short;
    return data_[offset_];
  }
  Result<std::uint8_t> get_u8() { return get<std::uint8_t>(); }
  Result<std::uint16_t> get_u16() { return get<std::uint16_t>(); }
  Result<std::uint32_t> get_u24() { return get<std::uint32_t, 3>(); }
  Result<std::uint32_t> get_u32() { return get<std::uint32_t>(); }
  Result<std::uint64_t> get_u64() { return get<std::uint64_t>(); }

  // Takes any form of a value, not only the shortest.
  Result<std::uint64_t> get_varint() {
    if (cap() == 0) return too_short;
    std::size_t size = varint_parse_len(data_[offset_]);
    if (cap() < size) return too_short;
    const std::uint8_t* at = take(size);
    if (size == 1) return *at;
    if (size == 2) return load<std::uint16_t>(at) & 0x3fffu;
    if (size == 4) return load<std::uint32_t>(at) & 0x3fff'ffffu;
    return load<std::uint64_t>(at) & max_varint;
  }

  Result<Reader> get_bytes(std::uint64_t count) {
    if (cap() < count) return too_short;
    return Reader(Bytes(take(count), count));
  }
  Result<Reader> get_bytes_with_u8_length() {
    auto count = get_u8();
    return count ? get_bytes(*count) : too_short;
  }
  Result<Reader> get_bytes_with_varint_length() {
    auto count = get_varint();
    return count ? get_bytes(*count) : too_short;
  }

  Result<> skip(std::uint64_t count) {
    if (cap() < count) return too_short;
    offset_ += count;
    return {};
  }

 protected:
  // Moves over `count` bytes that are known to be there.
  Byte* take(std::size_t count) { return data_ + std::exchange(offset_, offset_ + count); }

 private:
  template <class T, std::size_t size = sizeof(T)>
  static T load(const std::uint8_t* at) {
    T value = 0;
    std::memcpy(reinterpret_cast<std::uint8_t*>(&value) + sizeof(T) - size, at, size);
    return std::endian::native == std::endian::big ? value : std::byteswap(value);
  }

  template <class T, std::size_t size = sizeof(T)>
  Result<T> get() {
    if (cap() < size) return too_short;
    return load<T, size>(take(size));
  }

  Byte* data_ = nullptr;
  std::size_t size_ = 0;
  std::size_t offset_ = 0;
};

class ByteReader : public Cursor<const std::uint8_t> {
 public:
  using Cursor::Cursor;
};

// Writes, or parses what is then changed in place. The `put_` of a number returns the bytes that it
// wrote, so that they can be patched later.
class ByteWriter : public Cursor<std::uint8_t> {
 public:
  using Cursor::Cursor;

  Result<WritableBytes> put_u8(std::uint8_t value) { return put(value); }
  Result<WritableBytes> put_u16(std::uint16_t value) { return put(value); }
  Result<WritableBytes> put_u24(std::uint32_t value) { return put<std::uint32_t, 3>(value); }
  Result<WritableBytes> put_u32(std::uint32_t value) { return put(value); }
  Result<WritableBytes> put_u64(std::uint64_t value) { return put(value); }

  Result<WritableBytes> put_varint(std::uint64_t value) {
    return put_varint_with_len(value, varint_len(value));
  }

  // `size` is 1, 2, 4 or 8, and enough for the value.
  Result<WritableBytes> put_varint_with_len(std::uint64_t value, std::size_t size) {
    if (cap() < size) return too_short;
    if (size == 1) return put(static_cast<std::uint8_t>(value));
    if (size == 2) return put(static_cast<std::uint16_t>(value | 0x4000));
    if (size == 4) return put(static_cast<std::uint32_t>(value | 0x8000'0000));
    if (size == 8) return put(value | ~max_varint);
    throw std::logic_error("value is too large for varint");
  }

  Result<> put_bytes(Bytes bytes) {
    if (cap() < bytes.size()) return too_short;
    if (!bytes.empty()) std::memcpy(take(bytes.size()), bytes.data(), bytes.size());
    return {};
  }

  // The bytes from the current position to the end.
  WritableBytes as_mut() const { return buf().subspan(off()); }

  Result<ByteWriter> peek_bytes_mut(std::size_t count) const {
    if (cap() < count) return too_short;
    return ByteWriter(as_mut().first(count));
  }

  // The end of the buffer, which must lie ahead.
  Result<WritableBytes> slice_last(std::size_t count) const {
    if (cap() < count) return too_short;
    return buf().last(count);
  }

  // The whole buffer in two, wherever the cursor stands.
  Result<std::pair<ByteWriter, ByteWriter>> split_at(std::size_t position) const {
    if (len() < position) return too_short;
    return std::pair(ByteWriter(buf().first(position)), ByteWriter(buf().subspan(position)));
  }

 private:
  template <class T, std::size_t size = sizeof(T)>
  Result<WritableBytes> put(T value) {
    if (cap() < size) return too_short;
    if (std::endian::native != std::endian::big) value = std::byteswap(value);
    std::uint8_t* at = take(size);
    std::memcpy(at, reinterpret_cast<const std::uint8_t*>(&value) + sizeof(T) - size, size);
    return WritableBytes(at, size);
  }
};

}  // namespace octets
