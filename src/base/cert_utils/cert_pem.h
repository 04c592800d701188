#pragma once

#include <openssl/base.h>

#include <compare>
#include <expected>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "cert_utils/error.h"

namespace cert_utils {

// One certificate as a PEM text of one normal form: equal certificates have equal texts.
class CertPem {
 public:
  CertPem() = default;  // none yet: an empty text
  static CertPem from_der(std::span<const std::uint8_t> der);

  // One of the certificates in a text; whatever else stands there is skipped.
  static std::expected<CertPem, CertPemError> from_text(std::string_view text);
  // All certificates in a text. Fails if one of them cannot be read.
  static std::expected<std::set<CertPem>, CertPemError> try_read_all(std::string_view text);
  // The certificates that can be read; the others are logged.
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

}  // namespace cert_utils

template <>
struct std::hash<cert_utils::CertPem> {
  std::size_t operator()(const cert_utils::CertPem& certificate) const noexcept {
    return std::hash<std::string>()(certificate.to_text());
  }
};
