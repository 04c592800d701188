/*
 * Builds BoringSSL certificate stores from PEM text, either the installation's own list or what
 * the platform reports. The built-in list is read on each call but parsed only when its text has
 * changed, so callers share one store between changes.
 */
#include "tls_utilities/roots.h"

#include <mutex>

#include "cert_utils/certificate.h"
#include "error/try.h"
#include "events/log.h"
#include "fs/file.h"
#include "paths/paths.h"
#include "platform/trusted_roots.h"

namespace tls_utilities {
namespace {

bssl::UniquePtr<X509_STORE> store_of(std::string_view pem) {
  bssl::UniquePtr<X509_STORE> store(X509_STORE_new());
  for (const cert_utils::CertPem& root : cert_utils::CertPem::read_all(pem)) {
    // An entry that does not convert is skipped, so that it does not cost the others.
    if (auto certificate = root.to_boring()) X509_STORE_add_cert(store.get(), certificate->get());
  }
  return store;
}

}  // namespace

bssl::UniquePtr<X509_STORE> builtin_roots() {
  auto pem = fs::read_to_string_nofollow(paths::builtin_roots_path());
  if (!pem) {
    LOG_ERROR("Failed to read the built-in root certificates; no server is trusted")
        .with("error", pem.error());
    return store_of("");
  }
  // Reading the file is quick, parsing its certificates is not.
  struct Parsed {
    std::mutex mutex;
    std::string pem;
    bssl::UniquePtr<X509_STORE> store = store_of("");
  };
  static auto& last = *new Parsed;
  std::lock_guard lock(last.mutex);
  if (*pem != last.pem) {
    // The store is replaced, not altered: whoever holds a reference to the earlier one keeps its
    // roots.
    last.store = store_of(*pem);
    last.pem = std::move(*pem);
  }
  return bssl::UpRef(last.store);
}

error::Result<bssl::UniquePtr<X509_STORE>> system_roots() {
  return store_of(TRY(platform::trusted_roots(), "failed to read the system's root certificates"));
}

}  // namespace tls_utilities
