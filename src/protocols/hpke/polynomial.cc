/*
 * Computes with polynomials modulo 3329 and X^256 + 1, in a time that does not depend on secret
 * coefficients. Polynomials come from random bytes or from packed ones, are transformed,
 * multiplied pair by pair, summed, transformed back and packed again. Each operation ends in
 * reduce(), so coefficients stay below q, and the next operation relies on that to fit into 32
 * bits. The tables of powers of 17 are built at compile time.
 */
#include "hpke/polynomial.h"

#include <openssl/mem.h>

#include "hpke/keccak.h"

namespace hpke {

namespace {

constexpr std::uint32_t q = 3329;

// n / q for n up to 300 million. A division would take longer for some numbers than for others.
constexpr std::uint32_t quotient(std::uint32_t n) {
  // The inverse is rounded up by at most 1, which makes the quotient too large by at most n /
  // 2^40. As long as that is below 1 / q, for n under about 330 million, the rounded down result
  // is exact.
  constexpr std::uint64_t inverse = (std::uint64_t{1} << 40) / q + 1;
  return static_cast<std::uint32_t>(n * inverse >> 40);
}
// The quotient is exact, so one subtraction is enough: 5000 gives 5000 - 1 * 3329 = 1671.
constexpr std::uint16_t reduce(std::uint32_t n) {
  return static_cast<std::uint16_t>(n - quotient(n) * q);
}

constexpr std::uint16_t power_of_17(unsigned exponent) {
  std::uint32_t power = 1;
  for (unsigned i = 0; i < exponent; ++i) power = reduce(power * 17);
  return static_cast<std::uint16_t>(power);
}
// Turns the order of the seven bits around: 1 becomes 64 and 3 becomes 96.
constexpr unsigned reversed_7_bits(unsigned value) {
  unsigned reversed = 0;
  for (int i = 0; i < 7; ++i) reversed |= (value >> i & 1) << (6 - i);
  return reversed;
}

// FIPS 203 appendix A.
constexpr std::array<std::uint16_t, 128> zetas = [] {
  std::array<std::uint16_t, 128> all{};
  for (unsigned i = 0; i < 128; ++i) all[i] = power_of_17(reversed_7_bits(i));
  return all;
}();
// These are the odd powers of 17, one for each pair of coefficients in a product: the first is 17,
// the second 17^129 = -17, kept as 3312.
constexpr std::array<std::uint16_t, 128> gammas = [] {
  std::array<std::uint16_t, 128> all{};
  for (unsigned i = 0; i < 128; ++i) all[i] = power_of_17(2 * reversed_7_bits(i) + 1);
  return all;
}();

}  // namespace

Polynomial::~Polynomial() { OPENSSL_cleanse(coefficients_.data(), sizeof coefficients_); }

// Algorithm 8: each coefficient is the difference of two bits and two bits.
Polynomial Polynomial::small(std::span<const std::uint8_t, 128> random) {
  Polynomial result;
  for (std::size_t i = 0; i < size; ++i) {
    unsigned bits = random[i / 2] >> (i % 2 * 4);
    unsigned plus = (bits & 1) + (bits >> 1 & 1), minus = (bits >> 2 & 1) + (bits >> 3 & 1);
    // Adding q first keeps the unsigned sum from going below zero: the bits 1100 give 0 - 2,
    // stored as 3327.
    result.coefficients_[i] = reduce(q + plus - minus);
  }
  return result;
}

// Algorithm 7. Its branches depend on public bytes only.
Polynomial Polynomial::uniform(std::span<const std::uint8_t, 32> seed, std::uint8_t column,
                               std::uint8_t row) {
  Polynomial result;
  Keccak stream = Keccak::shake128();
  stream.add(seed).add(std::array{column, row});
  for (std::size_t i = 0; i < size;) {
    std::array<std::uint8_t, 3> bytes;
    stream.take(bytes);
    // Three bytes hold two candidates of 12 bits. Those from q upwards are dropped rather than
    // reduced, which keeps the values evenly spread: ff 0c d1 gives 3327, which is kept, and 3344,
    // which is not.
    unsigned first = bytes[0] + 256u * (bytes[1] & 15), second = bytes[1] / 16 + 16u * bytes[2];
    if (first < q) result.coefficients_[i++] = static_cast<std::uint16_t>(first);
    // The first candidate may have filled the last place, so the second needs its own check of
    // `i`.
    if (second < q && i < size) result.coefficients_[i++] = static_cast<std::uint16_t>(second);
  }
  return result;
}

// Section 4.2.1: what is packed with fewer bits than 12 has been scaled to that many.
Polynomial Polynomial::unpack(std::span<const std::uint8_t> bytes, unsigned bits) {
  Polynomial result;
  for (std::size_t i = 0; i < size; ++i) {
    unsigned value = 0;
    for (unsigned bit = 0; bit < bits; ++bit) {
      std::size_t at = i * bits + bit;
      value |= (bytes[at / 8] >> (at % 8) & 1u) << bit;
    }
    // Twelve bits can hold up to 4095, so they are reduced: 3330 becomes 1. Fewer bits are scaled
    // up and rounded: 8 in 4 bits becomes (8 * 3329 + 8) >> 4 = 1665.
    result.coefficients_[i] =
        bits == 12 ? reduce(value)
                   : static_cast<std::uint16_t>((value * q + (1u << (bits - 1))) >> bits);
  }
  return result;
}

void Polynomial::pack(std::span<std::uint8_t> out, unsigned bits) const {
  // The bits are ORed in below, so old contents of `out` would show through.
  for (std::uint8_t& byte : out) byte = 0;
  for (std::size_t i = 0; i < size; ++i) {
    unsigned value = coefficients_[i];
    // Rounding can reach 2^bits, and the loop below then stores 0, as it should be modulo q: 3300
    // in 4 bits gives (52800 + 1664) / 3329 = 16, stored as 0.
    if (bits < 12) value = quotient((value << bits) + q / 2);
    for (unsigned bit = 0; bit < bits; ++bit) {
      std::size_t at = i * bits + bit;
      out[at / 8] |= static_cast<std::uint8_t>((value >> bit & 1) << (at % 8));
    }
  }
}

// Algorithm 9.
void Polynomial::transform() {
  auto& f = coefficients_;
  // The seven passes have 1, 2, 4 and so on up to 64 blocks, 127 in all, so each zeta from index 1
  // on is used once. They stop at a length of 2, which is why products work on pairs.
  std::size_t next = 1;
  for (std::size_t length = 128; length >= 2; length /= 2) {
    for (std::size_t start = 0; start < size; start += 2 * length) {
      std::uint32_t zeta = zetas[next++];
      for (std::size_t j = start; j < start + length; ++j) {
        std::uint32_t turned = reduce(zeta * f[j + length]);
        // The upper half is written first, because it still needs the old f[j].
        f[j + length] = reduce(f[j] + q - turned);
        f[j] = reduce(f[j] + turned);
      }
    }
  }
}

// Algorithm 10.
void Polynomial::transform_back() {
  constexpr std::uint32_t inverse_of_128 = 3303;
  auto& f = coefficients_;
  std::size_t next = 127;
  for (std::size_t length = 2; length <= 128; length *= 2) {
    for (std::size_t start = 0; start < size; start += 2 * length) {
      // The zetas come in reverse, and the difference below is taken the other way round from
      // transform(). The two together do the work of the inverse zetas.
      std::uint32_t zeta = zetas[next--];
      for (std::size_t j = start; j < start + length; ++j) {
        std::uint32_t old = f[j];
        f[j] = reduce(old + f[j + length]);
        f[j + length] = reduce(zeta * (f[j + length] + q - old));
      }
    }
  }
  // Each of the seven passes doubles the values, 128 times in all. 128 * 3303 = 127 * 3329 + 1, so
  // this factor takes it out.
  for (std::uint16_t& coefficient : f) coefficient = reduce(coefficient * inverse_of_128);
}

Polynomial& Polynomial::operator+=(const Polynomial& other) {
  for (std::size_t i = 0; i < size; ++i) {
    coefficients_[i] = reduce(std::uint32_t{coefficients_[i]} + other.coefficients_[i]);
  }
  return *this;
}

Polynomial& Polynomial::operator-=(const Polynomial& other) {
  for (std::size_t i = 0; i < size; ++i) {
    coefficients_[i] = reduce(coefficients_[i] + q - other.coefficients_[i]);
  }
  return *this;
}

// Algorithms 11 and 12.
Polynomial operator*(const Polynomial& a, const Polynomial& b) {
  Polynomial product;
  for (std::size_t i = 0; i < Polynomial::size / 2; ++i) {
    std::uint32_t a0 = a.coefficients_[2 * i], a1 = a.coefficients_[2 * i + 1];
    std::uint32_t b0 = b.coefficients_[2 * i], b1 = b.coefficients_[2 * i + 1];
    // A pair is multiplied modulo X^2 - gamma. a1 * b1 is reduced first, since times gamma it
    // could reach 3328^3 and overflow 32 bits; this way the sum stays below 23 million.
    product.coefficients_[2 * i] = reduce(a0 * b0 + reduce(a1 * b1) * std::uint32_t{gammas[i]});
    product.coefficients_[2 * i + 1] = reduce(a0 * b1 + a1 * b0);
  }
  return product;
}

Polynomial operator*(const Vector& a, const Vector& b) {
  Polynomial sum;
  for (std::size_t i = 0; i < a.size(); ++i) sum += a[i] * b[i];
  return sum;
}

}  // namespace hpke
