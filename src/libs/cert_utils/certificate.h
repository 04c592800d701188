#pragma once

#include <openssl/x509.h>

#include <set>

#include "cert_utils/keys.h"
#include "record/record.h"
#include "uuid/identifier.h"

namespace cert_utils {

// One certificate as a PEM text of one normal form: equal certificates have equal texts.
class CertPem {
 public:
  CertPem() = default;  // none yet: an empty text
  static CertPem from_der(std::span<const std::uint8_t> der);

  // One of the certificates in a text; whatever else stands there is skipped.
  static std::expected<CertPem, CertPemError> from_text(std::string_view text);
  // All of them.
  static std::expected<std::set<CertPem>, CertPemError> try_read_all(std::string_view text);
  // Those that can be read; the others are logged.
  static std::set<CertPem> read_all(std::string_view text);

  const std::string& to_text() const { return pem_; }
  std::string to_debug() const { return "CertPem(" + pem_ + ")"; }

  std::expected<std::vector<std::uint8_t>, CertPemError> as_der() const;
  std::expected<bssl::UniquePtr<X509>, BoringCertError> to_boring() const;
  std::expected<std::vector<std::uint8_t>, BoringCertError> public_key_der() const;

  auto operator<=>(const CertPem&) const = default;

 private:
  std::string pem_;
};

// The fingerprint: 40 digits in upper case.
std::expected<std::string, BoringCertError> cert_sha1(const CertPem& certificate);

// A certificate of the account, as the device API delivers it.
struct AccountCertificate {
  uuid::Uuid id;
  CertPem certificate;
  std::optional<std::string> fingerprint;
  std::optional<std::string> issuer_raw;
  std::optional<std::string> expires_on;
  RECORD(AccountCertificate);
};

// A certificate that says nothing but its key, which also signs it, for one day from now: for peers
// that know the key.
class Certificate {
 public:
  static std::expected<Certificate, BoringCertError> create(KeyPair key);

  X509* to_boring() const { return certificate_.get(); }
  const KeyPair& key() const { return key_; }

 private:
  Certificate(bssl::UniquePtr<X509> certificate, KeyPair key)
      : certificate_(std::move(certificate)), key_(std::move(key)) {}

  bssl::UniquePtr<X509> certificate_;
  KeyPair key_;
};

}  // namespace cert_utils

template <>
struct std::hash<cert_utils::CertPem> {
  std::size_t operator()(const cert_utils::CertPem& certificate) const noexcept {
    return std::hash<std::string>()(certificate.to_text());
  }
};
