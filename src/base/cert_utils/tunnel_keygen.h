#pragma once

#include "cert_utils/keys.h"

namespace cert_utils {

struct TunnelKeyPair {
  std::vector<std::uint8_t> public_key;
  secret::Bytes private_key;
};

// For MASQUE: SubjectPublicKeyInfo and PKCS #8, both in DER.
std::expected<TunnelKeyPair, BoringCertError> generate_nistp256_keypair();
// For WireGuard: 32 bytes each.
TunnelKeyPair generate_curve25519_keypair();

}  // namespace cert_utils
