#pragma once

#include <map>
#include <set>

#include "cert_manager/cert_store.h"
#include "cert_utils/keys.h"
#include "cert_utils/pem.h"

namespace cert_manager {

// The certificates and keys that some PEM files contained when this object was created. Of private
// keys it keeps only the public halves.
class FileCertStore final : public CertStore {
 public:
  explicit FileCertStore(const std::vector<std::string>& paths);

  Result<std::vector<X509CertificateBuffer>> find_certificates(
      const std::optional<std::string>& common_name, bool with_private_key_only) const override;

 private:
  void read(const std::string& path);
  void add_certificate(const secret::Bytes& der);
  void add_key(secret::Bytes der);
  bool has_key_of(X509& certificate) const;

  std::map<X509CertificateBuffer, bssl::UniquePtr<X509>> certificates_;
  std::set<cert_utils::PublicKey> public_keys_;
};

}  // namespace cert_manager
