#pragma once

#include <optional>

#include "tls/client_config.h"

namespace tls {

// A signature that a handshake waits for. The handshake notes what it needs, its driver fetches
// that and goes on.
struct Signing {
  std::shared_ptr<const ClientCertificate> certificate;
  std::vector<std::uint8_t> message;
  std::optional<error::Result<std::vector<std::uint8_t>>> signature;

  // The one that belongs to a connection, which must outlive it.
  static void attach(SSL& ssl, Signing& signing);
  static Signing& of(const SSL& ssl);
};

}  // namespace tls
