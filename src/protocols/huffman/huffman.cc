#include "huffman/huffman.h"

#include <array>
#include <cassert>

namespace huffman {
namespace {

constexpr unsigned end_of_string = 256;
constexpr unsigned shortest = 5;
constexpr unsigned longest = 30;

// The code is canonical: codes count upwards by length and then by symbol, so the lengths say all.
constexpr std::array<std::uint8_t, 257> lengths = {
    13, 23, 28, 28, 28, 28, 28, 28, 28, 24, 30, 28, 28, 30, 28, 28, 28, 28, 28, 28, 28, 28, 30, 28,
    28, 28, 28, 28, 28, 28, 28, 28, 6,  10, 10, 12, 13, 6,  8,  11, 10, 10, 8,  11, 8,  6,  6,  6,
    5,  5,  5,  6,  6,  6,  6,  6,  6,  6,  7,  8,  15, 6,  12, 10, 13, 6,  7,  7,  7,  7,  7,  7,
    7,  7,  7,  7,  7,  7,  7,  7,  7,  7,  7,  7,  7,  7,  7,  7,  8,  7,  8,  13, 19, 13, 14, 6,
    15, 5,  6,  5,  6,  5,  6,  6,  6,  5,  7,  7,  6,  6,  6,  5,  6,  7,  6,  5,  5,  6,  7,  7,
    7,  7,  7,  15, 11, 14, 13, 28, 20, 22, 20, 20, 22, 22, 22, 23, 22, 23, 23, 23, 23, 23, 24, 23,
    24, 24, 22, 23, 24, 23, 23, 23, 23, 21, 22, 23, 22, 23, 23, 24, 22, 21, 20, 22, 22, 23, 23, 21,
    23, 22, 22, 24, 21, 22, 23, 23, 21, 21, 22, 21, 23, 22, 23, 23, 20, 22, 22, 22, 23, 22, 22, 23,
    26, 26, 20, 19, 22, 23, 22, 25, 26, 26, 26, 27, 27, 26, 24, 25, 19, 21, 26, 27, 27, 26, 27, 24,
    21, 21, 26, 26, 28, 27, 27, 27, 20, 24, 20, 21, 22, 21, 21, 23, 22, 22, 25, 25, 24, 24, 26, 23,
    26, 27, 26, 26, 27, 27, 27, 27, 27, 28, 27, 27, 27, 27, 27, 26, 30};

struct Tables {
  std::array<std::uint32_t, 257> codes = {};
  std::array<std::uint16_t, 257> symbols = {};  // in the order of their codes
  // By length: the first code that is longer, at the top of 32 bits; and what leads from a code to
  // its place in `symbols`.
  std::array<std::uint64_t, longest + 1> limits = {};
  std::array<std::uint32_t, longest + 1> offsets = {};
  // By the next eight bits: the least length that the code can have.
  std::array<std::uint8_t, 256> least_lengths = {};
};

constexpr Tables tables = [] {
  Tables made;
  std::uint32_t code = 0;
  std::uint32_t place = 0;
  for (unsigned length = shortest; length <= longest; ++length, code <<= 1) {
    made.offsets[length] = place - code;
    for (std::uint16_t symbol = 0; symbol <= end_of_string; ++symbol) {
      if (lengths[symbol] != length) continue;
      made.codes[symbol] = code++;
      made.symbols[place++] = symbol;
    }
    made.limits[length] = std::uint64_t{code} << (32 - length);
  }
  for (std::uint64_t byte = 0; byte < 256; ++byte) {
    std::uint8_t length = shortest;
    while (byte << 24 >= made.limits[length]) ++length;
    made.least_lengths[byte] = length;
  }
  return made;
}();

}  // namespace

std::size_t encoded_size(std::string_view text) {
  std::size_t bits = 0;
  for (const unsigned char symbol : text) bits += lengths[symbol];
  return (bits + 7) / 8;
}

std::size_t encode(std::string_view text, std::span<std::uint8_t> out) {
  assert(out.size() >= encoded_size(text));
  std::size_t size = 0;
  std::uint64_t bits = 0;
  unsigned count = 0;
  for (const unsigned char symbol : text) {
    bits = bits << lengths[symbol] | tables.codes[symbol];
    for (count += lengths[symbol]; count >= 8; count -= 8) {
      out[size++] = static_cast<std::uint8_t>(bits >> (count - 8));
    }
  }
  if (count > 0) out[size++] = static_cast<std::uint8_t>(bits << (8 - count) | 0xffu >> count);
  return size;
}

bool decode(std::span<const std::uint8_t> code, std::string& out) {
  std::uint64_t bits = 0;  // `count` of them, at the top
  unsigned count = 0;
  auto next = code.begin();
  while (true) {
    for (; count <= 56 && next != code.end(); count += 8) {
      bits |= std::uint64_t{*next++} << (56 - count);
    }
    const auto top = static_cast<std::uint32_t>(bits >> 32);
    unsigned length = tables.least_lengths[top >> 24];
    while (top >= tables.limits[length]) ++length;
    if (length > count) return count < 8 && bits == ~(~std::uint64_t{0} >> count);

    const unsigned symbol = tables.symbols[(top >> (32 - length)) + tables.offsets[length]];
    if (symbol == end_of_string) return false;
    out += static_cast<char>(symbol);
    bits <<= length;
    count -= length;
  }
}

}  // namespace huffman
