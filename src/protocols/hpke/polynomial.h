// The arithmetic of ML-KEM: polynomials of 256 coefficients modulo 3329 (FIPS 203 section 4).

#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

namespace hpke {

// A polynomial whose coefficients are below 3329. Most are secret, so each is wiped when it goes.
class Polynomial {
 public:
  static constexpr std::size_t size = 256;

  Polynomial() = default;
  Polynomial(const Polynomial&) = default;
  Polynomial& operator=(const Polynomial&) = default;
  ~Polynomial();

  // Small coefficients, from 128 random bytes.
  static Polynomial small(std::span<const std::uint8_t, 128> random);
  // A transformed polynomial that everybody derives from the same public seed.
  static Polynomial uniform(std::span<const std::uint8_t, 32> seed, std::uint8_t column,
                            std::uint8_t row);

  // `bits` of each coefficient, 32 * bits bytes in all. 12 bits are the coefficient itself; with
  // fewer of them it is rounded.
  static Polynomial unpack(std::span<const std::uint8_t> bytes, unsigned bits);
  void pack(std::span<std::uint8_t> out, unsigned bits) const;

  // To the form in which polynomials are multiplied, and back.
  void transform();
  void transform_back();

  Polynomial& operator+=(const Polynomial& other);
  Polynomial& operator-=(const Polynomial& other);
  friend Polynomial operator*(const Polynomial& a, const Polynomial& b);  // transformed ones

 private:
  std::array<std::uint16_t, size> coefficients_{};
};

using Vector = std::array<Polynomial, 3>;

Polynomial operator*(const Vector& a, const Vector& b);  // the scalar product

}  // namespace hpke
