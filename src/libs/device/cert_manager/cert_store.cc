/*
 * Chooses a certificate store by its kind and implements the one that searches the keychain. The
 * keychain does the matching by name, and the result is the bare DER of each item found.
 */
#include "cert_manager/cert_store.h"

#include "cert_manager/file_store.h"
#include "events/log.h"
#include "keychain/certificates.h"
#include "text/quote.h"

namespace cert_manager {

Result<std::vector<X509CertificateBuffer>> Keychain::find_certificates(
    const std::optional<std::string>& common_name, bool with_private_key_only) const {
  using enum keychain::ItemClass;
  // An identity is a certificate whose private key the keychain holds too, so asking for
  // identities applies the key filter.
  auto items = keychain::find_items(with_private_key_only ? identities : certificates, common_name);
  if (!items) {
    LOG_ERROR_TO("cert_manager::cert_store::macos", "Certificate lookup failed")
        .with("error", items.error());
    return fail(CertStoreError::LookupFailed);
  }
  std::vector<X509CertificateBuffer> found;
  for (auto& item : *items) found.push_back({std::move(item.certificate)});
  return found;
}

std::string CertStoreType::to_debug() const {
  if (kind != Kind::Files) return kind == Kind::System ? "System" : "User";
  std::string list;
  // Two paths a and b are listed with ", " between them, each quoted.
  for (const auto& path : paths) list += (list.empty() ? "" : ", ") + text::quoted(path);
  return "Files { paths: [" + list + "] }";
}

std::expected<std::unique_ptr<CertStore>, CertStoreError> cert_store_from_type(
    const CertStoreType& type) {
  if (type.kind == CertStoreType::Kind::System) return std::make_unique<Keychain>();
  if (type.kind == CertStoreType::Kind::Files) return std::make_unique<FileCertStore>(type.paths);
  // Only the kind User gets here.
  return std::unexpected(CertStoreError::NotSupported);
}

}  // namespace cert_manager
