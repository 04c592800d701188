#pragma once

#include <openssl/ssl.h>

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "error/error.h"

namespace tls {

// A certificate for servers that ask for one, and its key, wherever that lives. Connections share
// it, on any thread.
class ClientCertificate {
 public:
  virtual ~ClientCertificate() = default;

  // Certificates in DER, the one of the key first.
  virtual const std::vector<std::vector<std::uint8_t>>& chain() const = 0;
  // How the key signs, one of the SSL_SIGN_ constants. Servers that do not accept that get no
  // certificate.
  virtual std::uint16_t algorithm() const = 0;
  // Hashes and signs. Called where it may block.
  virtual error::Result<std::vector<std::uint8_t>> sign(
      std::span<const std::uint8_t> message) const = 0;
};

// The TLS settings of a client, with the roots that it trusts. Copies share one context of
// BoringSSL, which does not change any more.
class ClientConfig {
 public:
  explicit ClientConfig(bssl::UniquePtr<SSL_CTX> context) : context_(std::move(context)) {}
  ClientConfig(const ClientConfig& other) : context_(bssl::UpRef(other.context_)) {}
  ClientConfig(ClientConfig&&) noexcept = default;
  ClientConfig& operator=(ClientConfig other) noexcept {
    context_ = std::move(other.context_);
    return *this;
  }

  SSL_CTX* context() const { return context_.get(); }

 private:
  bssl::UniquePtr<SSL_CTX> context_;
};

// For a context under construction, whose connections are then to be made by Stream.
void use_client_certificate(SSL_CTX& context, std::shared_ptr<const ClientCertificate> certificate);

}  // namespace tls
