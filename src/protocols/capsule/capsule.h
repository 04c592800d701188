// The capsule protocol (RFC 9297, section 3.2): a type and a length, both variable-length integers
// as in QUIC, then that many bytes. No I/O.

#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "error/io_error.h"

namespace capsule {

using Bytes = std::span<const std::uint8_t>;

inline constexpr std::uint64_t datagram_type = 0;

struct Header {
  static constexpr std::size_t max_size = 16;

  // The type and the length must be below 2^62. Returns the part of `buffer` that was written.
  Bytes put_in_buf(std::array<std::uint8_t, max_size>& buffer) const;
  // Takes a header from the front of `bytes`, or nothing while it is not whole.
  static std::optional<Header> read_from_buf(Bytes& bytes);

  std::uint64_t type = datagram_type;
  std::uint64_t length = 0;
};

struct Capsule {
  Header header;
  std::optional<Bytes> value;  // none if it is larger than the reader keeps
};

// Finds the capsules in a stream. Its memory does not depend on the lengths that the peer names: a
// value that is too large is discarded as it goes by.
//
//   while (!(capsule = reader.next())) reader.add(read(reader.room()));
class Reader {
 public:
  explicit Reader(std::size_t largest_value);

  // The value stays until room() is called.
  std::optional<Capsule> next();

  // Where the next bytes go. Not empty after next() has found nothing.
  std::span<std::uint8_t> room();
  void add(std::size_t count) { end_ += count; }
  // The stream has ended after next() found nothing. Fails inside a capsule.
  error::IoResult<> finish() const;

 private:
  Bytes unread() const { return Bytes(buffer_).first(end_).subspan(begin_); }

  const std::size_t largest_value_;
  std::vector<std::uint8_t> buffer_;
  std::size_t begin_ = 0;
  std::size_t end_ = 0;
  std::uint64_t to_discard_ = 0;
};

}  // namespace capsule
