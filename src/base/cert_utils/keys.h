#pragma once

#include <openssl/evp.h>

#include <compare>
#include <expected>
#include <vector>

#include "cert_utils/error.h"
#include "secret/secret.h"

namespace cert_utils {

// A public key of any kind, held as its SubjectPublicKeyInfo in DER. Equal keys have equal bytes.
class PublicKey {
 public:
  PublicKey() = default;
  static std::expected<PublicKey, BoringCertError> from_der(std::span<const std::uint8_t> der);
  static std::expected<PublicKey, BoringCertError> from_pem(std::string_view pem);
  static std::expected<PublicKey, BoringCertError> of(const EVP_PKEY& key);

  const std::vector<std::uint8_t>& as_der() const { return der_; }
  std::expected<bssl::UniquePtr<EVP_PKEY>, BoringCertError> to_boring() const;

  // A public key is written as its PEM text.
  std::string to_text() const;
  static std::expected<PublicKey, BoringCertError> from_text(std::string_view pem) {
    return from_pem(pem);
  }

  auto operator<=>(const PublicKey&) const = default;

 private:
  std::vector<std::uint8_t> der_;
};

// A private key as it came, in DER: PKCS #8, or the older forms of RSA and elliptic-curve keys.
class PrivateKey {
 public:
  explicit PrivateKey(secret::Bytes der) : der_(std::move(der)) {}

  const secret::Bytes& as_der() const { return der_; }
  std::expected<PublicKey, BoringCertError> public_key() const;

 private:
  secret::Bytes der_;
};

// A private key of the curve P-256, ready for use. Copies share it.
class KeyPair {
 public:
  static std::expected<KeyPair, BoringCertError> generate();
  static std::expected<KeyPair, BoringCertError> from_der(std::span<const std::uint8_t> der);

  KeyPair(const KeyPair& other) : key_(bssl::UpRef(other.key_)) {}
  KeyPair(KeyPair&&) noexcept = default;
  KeyPair& operator=(KeyPair other) noexcept {
    key_ = std::move(other.key_);
    return *this;
  }

  EVP_PKEY* to_boring() const { return key_.get(); }

  std::expected<PublicKey, BoringCertError> public_key() const { return PublicKey::of(*key_); }
  std::expected<secret::Bytes, BoringCertError> private_key_contents() const;  // PKCS #8 in DER

 private:
  explicit KeyPair(bssl::UniquePtr<EVP_PKEY> key) : key_(std::move(key)) {}

  bssl::UniquePtr<EVP_PKEY> key_;
};

}  // namespace cert_utils

template <>
struct std::hash<cert_utils::PublicKey> {
  std::size_t operator()(const cert_utils::PublicKey& key) const noexcept;
};
