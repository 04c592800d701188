/*
 * Gives the errors of certificates and stores their texts, and builds the failed results that the
 * other functions return. A store's error is wrapped as a certificate error with its text as the
 * detail.
 */
#include "cert_manager/x509_cert_error.h"

#include <utility>

#include "text/enum_table.h"

namespace cert_manager {

std::string_view to_text(CertStoreError error) {
  // The texts are looked up by enumerator, so they must stay in the order of the enumeration.
  static constexpr text::EnumTable<CertStoreError> texts{{"The certificate store is not supported",
                                                          "Lookup failed",
                                                          "Cert store item deletion failed"}};
  return texts[error];
}

std::string X509CertError::to_text() const {
  // Entries that end in a colon and a space expect a detail: a failed lookup reads
  // "CertStoreError: Lookup failed".
  static constexpr text::EnumTable<Kind> texts{{
      "Certificate generation error: ",
      "pem parsing error: ",
      "x509 parsing error: ",
      "Invalid x509 certificate",
      "PKCS12 creation error",
      "Failed to create impersonation token, is the user logged on?",
      "CertStoreError: ",
  }};
  return texts[kind] + detail;
}

std::unexpected<X509CertError> fail(X509CertError::Kind kind, std::string detail) {
  return std::unexpected(X509CertError{kind, std::move(detail)});
}

std::unexpected<X509CertError> fail(CertStoreError error) {
  return fail(X509CertError::Kind::CertStoreError, std::string(to_text(error)));
}

}  // namespace cert_manager
