/*
 * Runs the Keccak sponge behind SHA3 and SHAKE. Added bytes are XORed into the first `rate_` bytes
 * of the state, which is permuted as soon as they are full. The first take pads the input,
 * permutes once more and starts reading at the front of the state. The lanes beyond the rate
 * change through the permutation alone.
 */
#include "hpke/keccak.h"

#include <openssl/mem.h>

#include <bit>
#include <stdexcept>

namespace hpke {

namespace {

using Lanes = std::array<std::uint64_t, 25>;

constexpr int rounds = 24;

// FIPS 202 section 3.2.5: the bits of a linear feedback shift register, at the positions 2^j - 1.
constexpr std::array<std::uint64_t, rounds> round_constants = [] {
  std::array<std::uint64_t, rounds> constants{};
  unsigned state = 1;
  for (auto& constant : constants) {
    for (int j = 0; j <= 6; ++j) {
      if (state & 1) constant |= std::uint64_t{1} << ((1 << j) - 1);
      // Bit 8 of 0x171 clears what the shift pushes out, so the state stays within a byte: 0x80
      // becomes 0x100 ^ 0x171 = 0x71.
      state = state << 1 ^ (state >> 7) * 0x171;
    }
  }
  return constants;
}();

// Section 3.2.2 and 3.2.3: where each step of "pi" moves a lane, and how far "rho" turns it.
struct Move {
  std::size_t to;
  int turn;
};
constexpr std::array<Move, 24> moves = [] {
  std::array<Move, 24> all{};
  std::size_t x = 1, y = 0;
  int turn = 0;
  for (int t = 0; t < 24; ++t) {
    turn += t + 1;
    std::size_t next = (2 * x + 3 * y) % 5;
    x = y;
    y = next;
    // The first step gives lane 10 and a turn of 1, the eleventh a turn of 66 % 64 = 2.
    all[static_cast<std::size_t>(t)] = {.to = x + 5 * y, .turn = turn % 64};
  }
  return all;
}();

void permute(Lanes& lanes) {
  for (std::uint64_t constant : round_constants) {
    std::array<std::uint64_t, 5> parity{};
    for (std::size_t i = 0; i < 25; ++i) parity[i % 5] ^= lanes[i];
    for (std::size_t i = 0; i < 25; ++i) {
      lanes[i] ^= parity[(i + 4) % 5] ^ std::rotl(parity[(i + 1) % 5], 1);
    }

    // The moves form one cycle through lanes 1 to 24, so one lane in hand is enough. Lane 0 stays
    // where it is.
    std::uint64_t moving = lanes[1];
    for (const Move& move : moves) {
      std::uint64_t next = lanes[move.to];
      lanes[move.to] = std::rotl(moving, move.turn);
      moving = next;
    }

    for (std::size_t row = 0; row < 25; row += 5) {
      std::array<std::uint64_t, 5> old;
      // The row is copied first, since each new lane needs the old values of its two neighbours.
      for (std::size_t x = 0; x < 5; ++x) old[x] = lanes[row + x];
      for (std::size_t x = 0; x < 5; ++x) {
        lanes[row + x] = old[x] ^ (~old[(x + 1) % 5] & old[(x + 2) % 5]);
      }
    }
    lanes[0] ^= constant;
  }
}

}  // namespace

Keccak::~Keccak() { OPENSSL_cleanse(lanes_.data(), sizeof lanes_); }

void Keccak::advance() {
  if (++position_ < rate_) return;
  permute(lanes_);
  position_ = 0;
}

Keccak& Keccak::add(std::span<const std::uint8_t> bytes) {
  if (taking_) throw std::logic_error("nothing can be added to a hash that was taken");
  for (std::uint8_t byte : bytes) {
    mix(position_, byte);
    advance();
  }
  return *this;
}

void Keccak::take(std::span<std::uint8_t> out) {
  if (!taking_) {
    mix(position_, suffix_);
    // If only one byte of the block is left, both marks land on it: 0x06 ^ 0x80 = 0x86 for SHA3.
    mix(rate_ - 1, 0x80);
    permute(lanes_);
    position_ = 0;
    taking_ = true;
  }
  for (std::uint8_t& byte : out) {
    // Lanes are read with the lowest byte first: position 10 is lane 1 shifted by 16.
    byte = static_cast<std::uint8_t>(lanes_[position_ / 8] >> (position_ % 8 * 8));
    advance();
  }
}

}  // namespace hpke
