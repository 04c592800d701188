#pragma once

#include "tpm/store.h"

namespace tpm {

// Asks for a certificate for a key of the hardware (PKCS #10, RFC 2986). The request names no
// subject and has no attributes: the service fills them in.
class CertificateRequestBuilder {
 public:
  static async::Task<Result<CertificateRequestBuilder>> create(OpenedKey key);

  const std::vector<std::uint8_t>& public_key_der() const { return public_key_; }

  Result<std::vector<std::uint8_t>> build_csr() const;  // DER; blocks while the hardware signs
  async::Task<Result<std::string>> build_pem() const;

 private:
  CertificateRequestBuilder(std::vector<std::uint8_t> public_key, OpenedKey key)
      : public_key_(std::move(public_key)), key_(std::move(key)) {}

  std::vector<std::uint8_t> public_key_;
  OpenedKey key_;
};

}  // namespace tpm
