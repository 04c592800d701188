// Verifies the edge's certificate. These checks replace BoringSSL's own.

#pragma once

#include <openssl/x509.h>

#include <expected>
#include <memory>
#include <variant>

#include "edge_dialer/connection_settings.h"
#include "edge_dialer/edge_tunnel_registration.h"

namespace masque {

// The key of the certificate, compared as a PEM text. Nothing else of the certificate counts.
struct PinnedKey {
  std::string pem;
};

// A chain to one of the anchors, for this name, with serverAuth among its extended key usages.
struct CaBundle {
  std::shared_ptr<X509_STORE> anchors;
  std::string server_name;
};

using ServerAuth = std::variant<CaBundle, PinnedKey>;

struct EdgeTlsConfig {
  ServerAuth server_auth;
  std::string sni;
};

tunnel_protocol::EstablishmentResult<EdgeTlsConfig> resolve_edge_tls_config(
    const edge_dialer::EdgeTunnelRegistration& registration, edge_dialer::TunnelUsage usage);

// `chain` is what the server presented, its own certificate first; it may be null. A refusal is
// logged, and names the TLS alert.
using Verdict = std::expected<void, std::uint8_t>;
Verdict validate_server(const ServerAuth& auth, STACK_OF(X509) * chain);

}  // namespace masque
