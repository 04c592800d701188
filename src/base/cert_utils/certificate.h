#pragma once

#include <openssl/x509.h>

#include "cert_utils/cert_pem.h"
#include "cert_utils/keys.h"
#include "record/record.h"
#include "uuid/identifier.h"

namespace cert_utils {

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
