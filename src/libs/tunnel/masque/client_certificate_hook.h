// The TLS client of a connection to the edge, over QUIC and over TCP alike.

#pragma once

#include <openssl/ssl.h>

#include "cert_utils/certificate.h"
#include "crypto/error_stack.h"
#include "edge_dialer/connection_settings.h"
#include "edge_dialer/edge_tunnel_registration.h"

namespace masque {

// The groups that are offered, by BoringSSL's names.
std::string key_exchange_curves(bool use_post_quantum);

// Belongs to one attempt to connect. The device presents a certificate that is self-signed with the
// key of its registration. Copies are the same; one thread at a time uses them and their contexts.
class ClientCertificateHook {
 public:
  static tunnel_protocol::EstablishmentResult<ClientCertificateHook> create(
      const edge_dialer::EdgeTunnelRegistration& registration,
      const edge_dialer::TunnelConnectionSettings& settings);

  const std::string& sni() const;
  // The context offers no application protocol, and may outlive the hook.
  std::expected<bssl::UniquePtr<SSL_CTX>, crypto::ErrorStack> create_fips_compliant_context() const;
  // Describes the first handshake that one of the contexts has completed.
  std::optional<vayl_stats::TlsInfo> tls_info() const;

  struct Shared;  // with the contexts

 private:
  explicit ClientCertificateHook(std::shared_ptr<Shared> shared) : shared_(std::move(shared)) {}

  std::shared_ptr<Shared> shared_;
};

}  // namespace masque
