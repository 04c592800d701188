/*
 * Generates the key pairs for the two tunnel protocols, each in the encoding its protocol uses.
 */
#include "cert_utils/tunnel_keygen.h"

#include <openssl/curve25519.h>

#include "error/try.h"
#include "platform/random.h"

namespace cert_utils {

std::expected<TunnelKeyPair, BoringCertError> generate_nistp256_keypair() {
  KeyPair pair = TRY(KeyPair::generate());
  return TunnelKeyPair{TRY(pair.public_key()).as_der(), TRY(pair.private_key_contents())};
}

TunnelKeyPair generate_curve25519_keypair() {
  TunnelKeyPair pair{std::vector<std::uint8_t>(X25519_PUBLIC_VALUE_LEN),
                     secret::Bytes(X25519_PRIVATE_KEY_LEN)};
  // Any 32 bytes will do as a private key, because X25519 fixes the bits it needs when it
  // computes.
  platform::fill_random(pair.private_key.reveal());
  X25519_public_from_private(pair.public_key.data(), pair.private_key.reveal().data());
  return pair;
}

}  // namespace cert_utils
