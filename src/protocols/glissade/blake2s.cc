#include "glissade/blake2s.h"

#include <openssl/mem.h>

#include <algorithm>
#include <bit>

#include "glissade/messages.h"

namespace glissade {

namespace {

// Sections 2.6 and 2.7.
constexpr std::array<std::uint32_t, 8> initial = {0x6a09e667, 0xbb67ae85, 0x3c6ef372, 0xa54ff53a,
                                                  0x510e527f, 0x9b05688c, 0x1f83d9ab, 0x5be0cd19};
constexpr std::uint8_t schedule[10][16] = {
    {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15},
    {14, 10, 4, 8, 9, 15, 13, 6, 1, 12, 0, 2, 11, 7, 5, 3},
    {11, 8, 12, 0, 5, 2, 15, 13, 10, 14, 3, 6, 7, 1, 9, 4},
    {7, 9, 3, 1, 13, 12, 11, 14, 2, 6, 5, 10, 4, 0, 15, 8},
    {9, 0, 5, 7, 2, 4, 10, 15, 14, 1, 11, 12, 6, 8, 3, 13},
    {2, 12, 6, 10, 0, 11, 8, 3, 4, 13, 7, 5, 15, 14, 1, 9},
    {12, 5, 1, 15, 14, 13, 4, 10, 0, 7, 6, 3, 9, 2, 8, 11},
    {13, 11, 7, 14, 12, 1, 3, 9, 5, 0, 15, 4, 8, 6, 2, 10},
    {6, 15, 14, 9, 11, 3, 0, 8, 12, 2, 13, 7, 1, 4, 10, 5},
    {10, 2, 8, 4, 7, 6, 1, 5, 15, 11, 9, 14, 3, 12, 13, 0},
};
// The columns, then the diagonals (section 3.2).
constexpr std::uint8_t quarters[8][4] = {{0, 4, 8, 12},  {1, 5, 9, 13},  {2, 6, 10, 14},
                                         {3, 7, 11, 15}, {0, 5, 10, 15}, {1, 6, 11, 12},
                                         {2, 7, 8, 13},  {3, 4, 9, 14}};

// Section 3.1.
void mix(std::uint32_t& a, std::uint32_t& b, std::uint32_t& c, std::uint32_t& d, std::uint32_t x,
         std::uint32_t y) {
  a += b + x, d = std::rotr(d ^ a, 16);
  c += d, b = std::rotr(b ^ c, 12);
  a += b + y, d = std::rotr(d ^ a, 8);
  c += d, b = std::rotr(b ^ c, 7);
}

}  // namespace

Blake2s::Blake2s(std::size_t digest_size, std::span<const std::uint8_t> key) : state_(initial) {
  state_[0] ^= std::uint32_t(0x01010000 | key.size() << 8 | digest_size);
  if (key.empty()) return;
  std::ranges::copy(key, block_.begin());
  length_ = filled_ = block_size;
}

Blake2s::~Blake2s() { OPENSSL_cleanse(this, sizeof *this); }

Blake2s& Blake2s::add(std::span<const std::uint8_t> bytes) {
  for (std::uint8_t byte : bytes) {
    if (filled_ == block_size) compress(false);  // only now is it known not to be the last
    block_[filled_++] = byte;
    ++length_;
  }
  return *this;
}

void Blake2s::finish(std::span<std::uint8_t> digest) {
  std::ranges::fill(std::span(block_).subspan(filled_), 0);
  compress(true);
  for (std::size_t i = 0; i < digest.size(); ++i)
    digest[i] = std::uint8_t(state_[i / 4] >> i % 4 * 8);
}

void Blake2s::compress(bool is_last) {
  std::uint32_t v[16];
  std::ranges::copy(state_, v);
  std::ranges::copy(initial, v + 8);
  v[12] ^= std::uint32_t(length_);
  v[13] ^= std::uint32_t(length_ >> 32);
  if (is_last) v[14] = ~v[14];

  auto word = [this](std::size_t number) { return load_le<std::uint32_t>(&block_[4 * number]); };
  for (const auto& order : schedule) {
    for (std::size_t i = 0; i < 8; ++i) {
      auto [a, b, c, d] = quarters[i];
      mix(v[a], v[b], v[c], v[d], word(order[2 * i]), word(order[2 * i + 1]));
    }
  }
  for (std::size_t i = 0; i < 8; ++i) state_[i] ^= v[i] ^ v[i + 8];
  OPENSSL_cleanse(v, sizeof v);
  filled_ = 0;
}

}  // namespace glissade
