#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "hpke/ml_kem.h"
#include "secret/secret.h"

namespace hpke {

// A key pair of X-Wing (draft-connolly-cfrg-xwing-kem): ML-KEM-768 and X25519 together, so that a
// secret stays one as long as either of them holds.
class XWingKey {
 public:
  static constexpr std::size_t public_size = MlKem768Key::public_size + 32;
  static constexpr std::size_t ciphertext_size = MlKem768Key::ciphertext_size + 32;

  static XWingKey generate();
  explicit XWingKey(std::span<const std::uint8_t, 32> seed);

  std::array<std::uint8_t, public_size> public_key() const;
  // The shared secret of 32 bytes; of a wrong ciphertext, one that nobody else knows.
  secret::Bytes decapsulate(std::span<const std::uint8_t, ciphertext_size> ciphertext) const;

 private:
  explicit XWingKey(const secret::Bytes& expanded);

  MlKem768Key ml_kem_;
  secret::Bytes x25519_;
  std::array<std::uint8_t, 32> x25519_public_;
};

}  // namespace hpke
