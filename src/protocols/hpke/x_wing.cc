/*
 * Makes the two key pairs of the hybrid from one 32-byte seed and joins their shared secrets with
 * SHA3-256. SHAKE256 stretches the seed, and the private constructor splits the result and
 * computes the X25519 public key once, since both public_key and each decapsulation need it.
 * Public keys and ciphertexts alike put the ML-KEM part first and the 32 bytes of X25519 last.
 */
#include "hpke/x_wing.h"

#include <openssl/curve25519.h>

#include <algorithm>
#include <tuple>

#include "hpke/keccak.h"
#include "platform/random.h"

namespace hpke {

namespace {

constexpr std::array<std::uint8_t, 6> label = {'\\', '.', '/', '/', '^', '\\'};

secret::Bytes expand(std::span<const std::uint8_t, 32> seed) {
  secret::Bytes expanded(MlKem768Key::seed_size + 32);
  Keccak::shake256().add(seed).take(expanded.reveal());
  return expanded;
}

}  // namespace

XWingKey XWingKey::generate() {
  secret::Bytes seed(32);
  platform::fill_random(seed.reveal());
  return XWingKey(seed.reveal().first<32>());
}

XWingKey::XWingKey(std::span<const std::uint8_t, 32> seed) : XWingKey(expand(seed)) {}

// expand yields exactly seed_size + 32 bytes, so the front for ML-KEM and the back for X25519
// neither overlap nor leave a gap.
XWingKey::XWingKey(const secret::Bytes& expanded)
    : ml_kem_(expanded.reveal().first<MlKem768Key::seed_size>()),
      x25519_(expanded.reveal().last<32>()) {
  X25519_public_from_private(x25519_public_.data(), x25519_.reveal().data());
}

std::array<std::uint8_t, XWingKey::public_size> XWingKey::public_key() const {
  std::array<std::uint8_t, public_size> key;
  auto end = std::ranges::copy(ml_kem_.public_key(), key.begin()).out;
  std::ranges::copy(x25519_public_, end);
  return key;
}

secret::Bytes XWingKey::decapsulate(
    std::span<const std::uint8_t, ciphertext_size> ciphertext) const {
  auto peer = ciphertext.last<32>();
  secret::Bytes shared = ml_kem_.decapsulate(ciphertext.first<MlKem768Key::ciphertext_size>());
  // A peer's key that gives zeros is no failure: the other secret and both keys are in the hash.
  secret::Bytes x25519_shared(32), result(32);
  std::ignore = X25519(x25519_shared.reveal().data(), x25519_.reveal().data(), peer.data());
  // Both sides must hash the same inputs in this order; a change here gives different secrets
  // without any error.
  Keccak::sha3_256()
      .add(shared.reveal())
      .add(x25519_shared.reveal())
      .add(peer)
      .add(x25519_public_)
      .add(label)
      .take(result.reveal());
  return result;
}

}  // namespace hpke
