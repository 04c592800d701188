// The stores in which certificates are searched. All functions block.

#pragma once

#include <memory>

#include "cert_manager/x509.h"

namespace cert_manager {

class CertStore {
 public:
  virtual ~CertStore() = default;

  // The certificates with this common name, ignoring its case; all certificates without one.
  virtual Result<std::vector<X509CertificateBuffer>> find_certificates(
      const std::optional<std::string>& common_name, bool with_private_key_only) const = 0;
};

// The system's keychain.
class Keychain final : public CertStore {
 public:
  Result<std::vector<X509CertificateBuffer>> find_certificates(
      const std::optional<std::string>& common_name, bool with_private_key_only) const override;
};

struct CertStoreType {
  enum class Kind : std::uint8_t { System, User, Files };

  Kind kind;
  std::vector<std::string> paths =
      {};  // of Files: PEM files, with certificates and keys in any order

  std::string to_debug() const;
};

// Files are read now, and what is wrong with them is logged. A Mac has no store of the kind User.
std::expected<std::unique_ptr<CertStore>, CertStoreError> cert_store_from_type(
    const CertStoreType& type);

}  // namespace cert_manager
