#include "cert_utils/keys.h"

#include <openssl/bytestring.h>
#include <openssl/ec_key.h>
#include <openssl/mem.h>
#include <openssl/nid.h>

#include <functional>

#include "cert_utils/pem.h"
#include "error/try.h"
#include "text/bytes.h"

namespace cert_utils {
namespace {

using Kind = BoringCertError::Kind;

CBS to_cbs(std::span<const std::uint8_t> bytes) {
  CBS cbs;
  CBS_init(&cbs, bytes.data(), bytes.size());
  return cbs;
}

// Returns the DER that `marshal` writes for a key. BoringSSL wipes its own copy.
std::expected<secret::Bytes, BoringCertError> encode(int (*marshal)(CBB*, const EVP_PKEY*),
                                                     const EVP_PKEY& key) {
  bssl::ScopedCBB der;
  if (!CBB_init(der.get(), 128) || !marshal(der.get(), &key) || !CBB_flush(der.get()))
    return std::unexpected(Kind::Export);
  return secret::Bytes(std::span(CBB_data(der.get()), CBB_len(der.get())));
}

}  // namespace

std::expected<PublicKey, BoringCertError> PublicKey::of(const EVP_PKEY& key) {
  secret::Bytes der = TRY(encode(EVP_marshal_public_key, key));
  PublicKey result;
  result.der_.assign(der.reveal().begin(), der.reveal().end());
  return result;
}

std::expected<PublicKey, BoringCertError> PublicKey::from_der(std::span<const std::uint8_t> der) {
  CBS rest = to_cbs(der);
  bssl::UniquePtr<EVP_PKEY> key(EVP_parse_public_key(&rest));
  if (!key || CBS_len(&rest) != 0) return std::unexpected(Kind::InvalidDER);
  return of(*key);
}

std::expected<PublicKey, BoringCertError> PublicKey::from_pem(std::string_view pem) {
  PemReader sections(pem);
  while (auto section = sections.next()) {
    if (!*section) break;
    if ((*section)->label != "PUBLIC KEY") continue;
    auto der = (*section)->decode();
    if (!der) break;
    return from_der(der->reveal());
  }
  return std::unexpected(Kind::InvalidPEM);
}

std::expected<bssl::UniquePtr<EVP_PKEY>, BoringCertError> PublicKey::to_boring() const {
  CBS der = to_cbs(der_);
  bssl::UniquePtr<EVP_PKEY> key(EVP_parse_public_key(&der));
  if (!key) return std::unexpected(Kind::InvalidDER);
  return key;
}

std::string PublicKey::to_text() const { return der_to_pem("PUBLIC KEY", der_); }

std::expected<PublicKey, BoringCertError> PrivateKey::public_key() const {
  const std::uint8_t* at = der_.reveal().data();
  bssl::UniquePtr<EVP_PKEY> key(
      d2i_AutoPrivateKey(nullptr, &at, static_cast<long>(der_.reveal().size())));
  if (!key) return std::unexpected(Kind::Export);
  return PublicKey::of(*key);
}

std::expected<KeyPair, BoringCertError> KeyPair::generate() {
  bssl::UniquePtr<EC_KEY> ec(EC_KEY_new_by_curve_name(NID_X9_62_prime256v1));
  if (!ec) return std::unexpected(Kind::InvalidCurve);
  bssl::UniquePtr<EVP_PKEY> key(EVP_PKEY_new());
  if (!key || !EC_KEY_generate_key(ec.get()) || !EVP_PKEY_set1_EC_KEY(key.get(), ec.get()))
    return std::unexpected(Kind::KeyGen);
  return KeyPair(std::move(key));
}

std::expected<KeyPair, BoringCertError> KeyPair::from_der(std::span<const std::uint8_t> der) {
  const std::uint8_t* at = der.data();
  bssl::UniquePtr<EVP_PKEY> key(d2i_AutoPrivateKey(nullptr, &at, static_cast<long>(der.size())));
  if (!key) return std::unexpected(Kind::InvalidDER);
  const EC_KEY* ec = EVP_PKEY_get0_EC_KEY(key.get());
  if (!ec) return std::unexpected(Kind::InvalidKeyType);
  if (EC_GROUP_get_curve_name(EC_KEY_get0_group(ec)) != NID_X9_62_prime256v1)
    return std::unexpected(Kind::InvalidCurveInDER);
  return KeyPair(std::move(key));
}

std::expected<secret::Bytes, BoringCertError> KeyPair::private_key_contents() const {
  return encode(EVP_marshal_private_key, *key_);
}

}  // namespace cert_utils

std::size_t std::hash<cert_utils::PublicKey>::operator()(
    const cert_utils::PublicKey& key) const noexcept {
  return std::hash<std::string_view>()(text::characters_of(key.as_der()));
}
