// Reading certificates.

#pragma once

#include <openssl/x509.h>

#include <compare>
#include <optional>
#include <string>
#include <vector>

#include "cert_manager/x509_cert_error.h"
#include "timing/date_time.h"

namespace cert_manager {

// The DER form of one certificate.
struct X509CertificateBuffer {
  std::vector<std::uint8_t> der;

  // The content of the first section of a PEM text, whatever its label.
  static Result<X509CertificateBuffer> from_pem(std::string_view pem);
  Result<bssl::UniquePtr<X509>> try_decode() const;

  auto operator<=>(const X509CertificateBuffer&) const = default;
};

Result<timing::DateTime> not_before(const X509& certificate);
Result<timing::DateTime> not_after(const X509& certificate);

// The values of a name's attributes of one kind, such as NID_commonName.
std::vector<const ASN1_STRING*> attributes(const X509_NAME& name, int kind);
// Empty for string types that are not UTF-8.
std::optional<std::string> text_of(const ASN1_STRING& value);

}  // namespace cert_manager
