#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "hpke/polynomial.h"
#include "secret/secret.h"

namespace hpke {

// A key pair of ML-KEM-768 (FIPS 203), to which others send shared secrets. No branch and no index
// depends on a secret.
class MlKem768Key {
 public:
  static constexpr std::size_t seed_size = 64;
  static constexpr std::size_t public_size = 1184;
  static constexpr std::size_t ciphertext_size = 1088;
  using PublicKey = std::array<std::uint8_t, public_size>;

  explicit MlKem768Key(std::span<const std::uint8_t, seed_size> seed);

  const PublicKey& public_key() const { return public_key_; }

  // The shared secret of 32 bytes. A ciphertext that was made for another key or changed gives one
  // that its sender does not know.
  secret::Bytes decapsulate(std::span<const std::uint8_t, ciphertext_size> ciphertext) const;

 private:
  Vector secret_;  // transformed
  PublicKey public_key_;
  std::array<std::uint8_t, 32> public_hash_;
  secret::Bytes rejection_;  // what the answer to a wrong ciphertext is derived from
};

}  // namespace hpke
