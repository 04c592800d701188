/*
 * Adapts a hardware key to the TLS client's certificate interface. The factory tests the key
 * first, then the resolver keeps key and chain together for as long as the handshake code holds
 * it.
 */
#include "tpm/client_certificate.h"

#include "error/try.h"

namespace tpm {

namespace {

using Bytes = std::vector<std::uint8_t>;

class TpmClientCertResolver final : public tls::ClientCertificate {
 public:
  TpmClientCertResolver(OpenedKey key, std::vector<Bytes> chain)
      : key_(std::move(key)), chain_(std::move(chain)) {}

  const std::vector<Bytes>& chain() const override { return chain_; }
  std::uint16_t algorithm() const override { return SSL_SIGN_ECDSA_SECP256R1_SHA256; }
  error::Result<Bytes> sign(std::span<const std::uint8_t> message) const override {
    // Blocks the calling thread while the hardware signs, retries included.
    auto signature = TRY(key_.sign_digest(sha256(message)), "TPM signing failed");
    return signature.as_der();
  }

 private:
  OpenedKey key_;
  std::vector<Bytes> chain_;
};

}  // namespace

async::Task<Result<std::shared_ptr<const tls::ClientCertificate>>> client_certificate(
    OpenedKey key, std::vector<Bytes> chain) {
  // The exported key is dropped; the call just makes an unusable key fail here, before a handshake
  // needs it.
  CO_TRY(co_await key.public_key_spki());
  co_return std::make_shared<const TpmClientCertResolver>(std::move(key), std::move(chain));
}

}  // namespace tpm
