// The compression of field sections (RFC 9204), without a dynamic table in either direction. So
// there is no state, no stream ever blocks, and the instruction streams carry nothing of interest.

#pragma once

#include <expected>

#include "corvel_h3/header.h"
#include "octets/octets.h"

namespace corvel_h3::qpack {

enum class Error : std::uint8_t {
  Truncated,  // also an integer of more than 64 bits
  InvalidStaticIndex,
  DynamicReference,
  HeaderListTooLarge,  // also a Huffman code that cannot be read
};

// Names go out in lower case.
std::vector<std::uint8_t> encode(std::span<const Header> headers);

// Each field costs its name, its value and 32 of `max_size`.
std::expected<Headers, Error> decode(octets::Bytes section, std::uint64_t max_size);

// Integers that begin in the low `prefix` bits of a byte (RFC 7541 section 5.1).
void encode_int(std::uint64_t value, std::uint8_t flags, int prefix,
                std::vector<std::uint8_t>& out);
std::expected<std::uint64_t, Error> decode_int(octets::ByteReader& in, int prefix);

}  // namespace corvel_h3::qpack
