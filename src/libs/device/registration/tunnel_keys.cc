/*
 * Makes and checks the device's tunnel keys and describes how they are stored. The protocol
 * selects a key type through `for_protocol`, `generate_keypair` makes a pair of that type, and the
 * raw bytes pass through Base64 into the key classes, which hold text. Bytes are decoded again
 * only on request, as for the length check.
 */
#include "registration/tunnel_keys.h"

#include "cert_utils/tunnel_keygen.h"
#include "error/try.h"
#include "record/describe.h"
#include "secret/base64.h"

namespace registration {

// These names are the stored form, so changing one makes existing registrations unreadable.
DESCRIBE_ENUMERATION(TunnelKeyType) {
  enumeration.value<TunnelKeyType::Curve25519>("curve25519");
  enumeration.value<TunnelKeyType::NistP256>("secp256r1");
}

DESCRIBE_RECORD(TunnelClientKeys) {
  record.field("public_key", public_key);
  record.field("secret_key", secret_key);
}

DESCRIBE_RECORD(RegistrationTunnelKeys) {
  record.field("key_type", key_type);
  record.field("tunnel_type", tunnel_type);
}

RegistrationTunnelKeys RegistrationTunnelKeys::for_protocol(settings::VaylTunnelProtocol protocol) {
  // Only MASQUE takes P-256 keys; another protocol value gets Curve25519.
  bool is_masque = protocol == settings::VaylTunnelProtocol::Masque;
  return {is_masque ? TunnelKeyType::NistP256 : TunnelKeyType::Curve25519, protocol};
}

std::expected<TunnelClientPublicKey, secret::Base64ConversionError>
TunnelClientPublicKey::from_text(std::string_view text) {
  return TunnelClientPublicKey(TRY(secret::Base64String::from_text(text)));
}

std::string TunnelClientPublicKey::to_debug() const {
  return "TunnelClientPublicKey(" + text_.to_debug() + ")";
}

bool TunnelClientPublicKey::key_length_matches_protocol(
    settings::VaylTunnelProtocol protocol) const {
  constexpr std::size_t x25519_size = 32;
  std::size_t size = as_bytes().size();
  // Decoded bytes are counted, not characters of the text. A key of 32 bytes passes for WireGuard
  // alone, one of 91 for the other protocol alone, and a shorter or empty one for neither.
  return protocol == settings::VaylTunnelProtocol::Wireguard ? size == x25519_size
                                                             : size > x25519_size;
}

std::expected<TunnelClientSecretKey, secret::Base64ConversionError>
TunnelClientSecretKey::from_text(std::string_view text) {
  return TunnelClientSecretKey(TRY(secret::SecretBase64String::from_text(text)));
}

std::expected<TunnelClientKeys, cert_utils::BoringCertError>
RegistrationTunnelKeys::generate_keypair() const {
  // Only the P-256 generator can return an error here. The `value()` calls below rely on text that
  // has just been encoded being valid Base64.
  cert_utils::TunnelKeyPair keys = key_type == TunnelKeyType::NistP256
                                       ? TRY(cert_utils::generate_nistp256_keypair())
                                       : cert_utils::generate_curve25519_keypair();
  return TunnelClientKeys{
      .public_key = TunnelClientPublicKey::from_text(text::to_base64(keys.public_key)).value(),
      .secret_key =
          TunnelClientSecretKey::from_text(secret::to_base64(keys.private_key).reveal()).value(),
  };
}

}  // namespace registration
