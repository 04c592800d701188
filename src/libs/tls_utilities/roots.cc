/*
 * Builds BoringSSL certificate stores from PEM text, either compiled in or read from the system.
 */
#include "tls_utilities/roots.h"

#include "cert_utils/certificate.h"
#include "error/try.h"
#include "platform/trusted_roots.h"

namespace tls_utilities {
namespace {

constexpr std::string_view bundle =
#include "tls_utilities/builtin_roots.inc"
    ;

bssl::UniquePtr<X509_STORE> store_of(std::string_view pem) {
  bssl::UniquePtr<X509_STORE> store(X509_STORE_new());
  for (const cert_utils::CertPem& root : cert_utils::CertPem::read_all(pem)) {
    // A certificate that cannot be converted is skipped, and the others still count.
    if (auto certificate = root.to_boring()) X509_STORE_add_cert(store.get(), certificate->get());
  }
  return store;
}

}  // namespace

bssl::UniquePtr<X509_STORE> builtin_roots() {
  // Parsed on first use and kept for good. Callers get references to one store, so a change to it
  // reaches all of them.
  static const auto& store = *new auto(store_of(bundle));
  return bssl::UpRef(store);
}

error::Result<bssl::UniquePtr<X509_STORE>> system_roots() {
  return store_of(TRY(platform::trusted_roots(), "failed to read the system's root certificates"));
}

}  // namespace tls_utilities
