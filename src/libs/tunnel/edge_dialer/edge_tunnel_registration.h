#pragma once

#include <optional>
#include <string>

#include "identifiers/identifiers.h"
#include "registration/tunnel_keys.h"
#include "settings/pkix.h"
#include "settings/tunnel.h"
#include "timing/date_time.h"

namespace registration {
struct Registration;
}

namespace edge_dialer {

// The parts of the device's registration that a tunnel needs. The protocols check the keys.
struct EdgeTunnelRegistration {
  identifiers::RegistrationId id;
  std::string server_public_key;  // Base64 for WireGuard, PEM for MASQUE
  registration::TunnelClientPublicKey client_public_key;
  registration::TunnelClientSecretKey client_secret_key;
  settings::VaylTunnelProtocol key_tunnel_type = settings::VaylTunnelProtocol::Masque;
  std::optional<settings::PkixConfig> masque_pkix;  // none: the edge's key is pinned
  // Handshakes of WireGuard have to carry a later time: the edge has seen this one.
  std::optional<timing::DateTime> last_handshake = {};
  RECORD(EdgeTunnelRegistration);

  static EdgeTunnelRegistration of(const registration::Registration& registration,
                                   std::optional<settings::PkixConfig> masque_pkix);
};

}  // namespace edge_dialer
