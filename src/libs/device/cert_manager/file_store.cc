/*
 * Loads certificates and private keys from PEM files once, at construction, and answers searches
 * from memory. Each section is decoded and sorted by its label into a map of certificates or a set
 * of public keys. A file or section that cannot be used is logged and skipped, so construction
 * goes on with the rest. Keys and certificates are matched only during a search, which is why
 * their order in the files does not matter.
 */
#include "cert_manager/file_store.h"

#include <openssl/mem.h>

#include "crypto/error_stack.h"
#include "events/log.h"
#include "fs/file.h"
#include "text/bytes.h"
#include "text/quote.h"
#include "text/unicode_case.h"

namespace cert_manager {

namespace {

constexpr const char* target = "cert_manager::cert_store::file_store";
// 16 << 20 is 16,777,216 bytes, or 16 MiB, for each file.
constexpr std::size_t largest_file = 16 << 20;  // users may be able to write them

void warn_of_section(const std::string& fault) {
  LOG_WARN_TO(target, "Failed to import cert to keystore").with("error", fault);
}

}  // namespace

FileCertStore::FileCertStore(const std::vector<std::string>& paths) {
  for (const auto& path : paths) read(path);
}

void FileCertStore::read(const std::string& path) {
  auto content = fs::read_nofollow(path, largest_file);
  if (!content) {
    LOG_WARN_TO(target, "Invalid x509 certificate file path: {}", text::quoted(path))
        .with("error", content.error());
    return;
  }
  cert_utils::PemReader reader(text::characters_of(*content));
  while (auto next = reader.next()) {
    const auto& section = *next;
    // A section that could not be read and one that could not be decoded both end up as an error
    // in der, so one check handles both.
    auto der = section ? section->decode() : std::unexpected(section.error());
    if (!der) {
      warn_of_section(der.error());
    } else if (section->label == "CERTIFICATE") {
      add_certificate(*der);
    } else if (section->label == "PRIVATE KEY" || section->label == "RSA PRIVATE KEY") {
      add_key(*std::move(der));
    } else {
      LOG_WARN_TO(target, "PEM label not supported").with("label", section->label);
    }
  }
  // The text may contain private keys, so it is overwritten before its memory is released. This
  // has to come after the loop, because the reader works on these characters.
  OPENSSL_cleanse(content->data(), content->size());
}

void FileCertStore::add_certificate(const secret::Bytes& der) {
  X509CertificateBuffer buffer{{der.reveal().begin(), der.reveal().end()}};
  auto certificate = buffer.try_decode();
  if (!certificate) return warn_of_section(certificate.error().to_text());
  // The DER is the key of the map, so a certificate that occurs again, even in another file, is
  // dropped.
  certificates_.emplace(std::move(buffer), *std::move(certificate));
}

void FileCertStore::add_key(secret::Bytes der) {
  // The private key lives only in this temporary, and its public half is enough for matching.
  auto key = cert_utils::PrivateKey(std::move(der)).public_key();
  if (key) {
    public_keys_.insert(*std::move(key));
    return;
  }
  LOG_WARN_TO(target, "Failed to derive PublicKey from PrivateKey").with("error", key.error());
  LOG_WARN_TO(target, "Failed to import private key to keystore").with("error", key.error());
}

bool FileCertStore::has_key_of(X509& certificate) const {
  // X509_get_pubkey returns a reference that the caller owns and must release.
  bssl::UniquePtr<EVP_PKEY> certified(X509_get_pubkey(&certificate));
  if (!certified) {
    LOG_WARN_TO(target, "Failed to extract public key from cert")
        .with("error", crypto::ErrorStack::take());
    return false;
  }
  auto key = cert_utils::PublicKey::of(*certified);
  return key && public_keys_.contains(*key);
}

Result<std::vector<X509CertificateBuffer>> FileCertStore::find_certificates(
    const std::optional<std::string>& common_name, bool with_private_key_only) const {
  // Without a name this is empty and not used, as the loop then skips the comparison.
  auto wanted = text::to_lower_unicode(common_name.value_or(""));
  std::vector<X509CertificateBuffer> found;
  for (const auto& [buffer, certificate] : certificates_) {
    if (with_private_key_only && !has_key_of(*certificate)) continue;
    if (common_name) {
      auto names = attributes(*X509_get_subject_name(certificate.get()), NID_commonName);
      // A certificate without a common name cannot match a wanted name. With several common names,
      // only the first counts.
      if (names.empty()) continue;
      auto name = text_of(*names.front());
      if (!name) {
        LOG_WARN_TO(target, "Failed to read x509 certificate common name")
            .with("error", "not a string of UTF-8");
        // An unreadable name ends the whole search with an error. Certificates already dropped for
        // lack of a key do not get this far.
        return fail(X509CertError::Kind::InvalidX509);
      }
      if (text::to_lower_unicode(*name) != wanted) continue;
    }
    found.push_back(buffer);
  }
  // The order is that of the DER bytes in the map, not that of the files.
  return found;
}

}  // namespace cert_manager
