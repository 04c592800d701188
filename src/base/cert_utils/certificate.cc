#include "cert_utils/certificate.h"

#include <openssl/digest.h>

#include <chrono>

#include "cert_utils/pem.h"
#include "error/try.h"
#include "events/log.h"
#include "record/describe.h"
#include "text/ascii.h"
#include "text/hex.h"
#include "text/lines.h"

namespace cert_utils {
namespace {

using Kind = BoringCertError::Kind;

constexpr std::string_view label = "CERTIFICATE";

// Calls `function` with what is read of each section that may be a certificate, until it answers
// false.
void for_each_certificate(std::string_view text, auto function) {
  std::string whole_lines = text::with_trailing_newline(text);
  PemReader sections(whole_lines);
  while (auto section = sections.next()) {
    std::expected<secret::Bytes, std::string> der;
    if (!*section) {
      der = std::unexpected(section->error());
    } else if ((*section)->label == label) {
      der = (*section)->decode();
    } else {
      continue;
    }
    if (!function(std::move(der))) return;
  }
}

CertPemError unreadable(error::IoKind kind, std::string reason) {
  return CertPemError(error::IoError(kind, std::move(reason)));
}

}  // namespace

CertPem CertPem::from_der(std::span<const std::uint8_t> der) {
  CertPem certificate;
  certificate.pem_ = der_to_pem(label, der);
  return certificate;
}

std::expected<std::set<CertPem>, CertPemError> CertPem::try_read_all(std::string_view text) {
  std::expected<std::set<CertPem>, CertPemError> found;
  for_each_certificate(text, [&](auto der) {
    if (der) {
      found->insert(from_der(der->reveal()));
    } else {
      found = std::unexpected(unreadable(error::IoKind::invalid_data, der.error()));
    }
    return found.has_value();
  });
  return found;
}

std::set<CertPem> CertPem::read_all(std::string_view text) {
  std::set<CertPem> found;
  for_each_certificate(text, [&](auto der) {
    if (der) {
      found.insert(from_der(der->reveal()));
    } else {
      LOG_WARN("Error occurred while parsing PEM content").with("err", der.error());
    }
    return true;
  });
  return found;
}

std::expected<CertPem, CertPemError> CertPem::from_text(std::string_view text) {
  std::set<CertPem> found = TRY(try_read_all(text));
  if (found.empty()) return std::unexpected(CertPemError(CertPemError::Kind::EmptyPemContent));
  return *found.begin();
}

std::expected<std::vector<std::uint8_t>, CertPemError> CertPem::as_der() const {
  auto result = std::expected<std::vector<std::uint8_t>, CertPemError>(
      std::unexpect, unreadable(error::IoKind::other, "no certificate in the text"));
  for_each_certificate(pem_, [&](auto der) {
    if (der) {
      auto bytes = der->reveal();
      result = std::vector(bytes.begin(), bytes.end());
    } else {
      result = std::unexpected(unreadable(error::IoKind::other, der.error()));
    }
    return false;
  });
  return result;
}

std::expected<bssl::UniquePtr<X509>, BoringCertError> CertPem::to_boring() const {
  auto der = as_der();
  if (!der) return std::unexpected(Kind::InvalidPEM);
  const std::uint8_t* at = der->data();
  bssl::UniquePtr<X509> certificate(d2i_X509(nullptr, &at, static_cast<long>(der->size())));
  if (!certificate) return std::unexpected(Kind::InvalidPEM);
  return certificate;
}

std::expected<std::vector<std::uint8_t>, BoringCertError> CertPem::public_key_der() const {
  auto certificate = TRY(to_boring());
  bssl::UniquePtr<EVP_PKEY> key(X509_get_pubkey(certificate.get()));
  if (!key) return std::unexpected(Kind::InvalidPublicKey);
  return TRY(PublicKey::of(*key)).as_der();
}

std::expected<std::string, BoringCertError> cert_sha1(const CertPem& certificate) {
  auto parsed = TRY(certificate.to_boring());
  std::uint8_t digest[EVP_MAX_MD_SIZE];
  unsigned size = 0;
  if (!X509_digest(parsed.get(), EVP_sha1(), digest, &size)) return std::unexpected(Kind::Digest);
  return text::to_upper(text::to_hex({digest, size}));
}

DESCRIBE_RECORD(AccountCertificate) {
  record.field("id", id);
  record.field("certificate", certificate);
  record.field("fingerprint", fingerprint);
  record.field("issuer_raw", issuer_raw);
  record.field("expires_on", expires_on);
}

std::expected<Certificate, BoringCertError> Certificate::create(KeyPair key) {
  auto now = std::chrono::system_clock::to_time_t(std::chrono::system_clock::now());
  constexpr int one_day = 1;
  bssl::UniquePtr<ASN1_TIME> begin(ASN1_TIME_set(nullptr, now));
  bssl::UniquePtr<ASN1_TIME> end(ASN1_TIME_adj(nullptr, now, one_day, 0));
  if (!begin || !end) return std::unexpected(Kind::InvalidDate);

  bssl::UniquePtr<X509> certificate(X509_new());
  if (!certificate) return std::unexpected(Kind::InvalidBuilder);
  if (!X509_set_pubkey(certificate.get(), key.to_boring()))
    return std::unexpected(Kind::InvalidPublicKey);
  if (!X509_set1_notAfter(certificate.get(), end.get()) ||
      !X509_set1_notBefore(certificate.get(), begin.get()))
    return std::unexpected(Kind::InvalidDate);
  if (!X509_set_version(certificate.get(), X509_VERSION_3))
    return std::unexpected(Kind::InvalidVersion);
  if (!X509_sign(certificate.get(), key.to_boring(), EVP_sha256()))
    return std::unexpected(Kind::Signing);
  return Certificate(std::move(certificate), std::move(key));
}

}  // namespace cert_utils
