/*
 * Copies the ids and keys that a tunnel needs out of the device's registration, so that an attempt
 * can hold them without the registration itself, and describes them as a record.
 */
#include "edge_dialer/edge_tunnel_registration.h"

#include "record/describe.h"
#include "registration/registration.h"

namespace edge_dialer {

DESCRIBE_RECORD(EdgeTunnelRegistration) {
  record.field("id", id);
  record.field("server_public_key", server_public_key);
  record.field("client_public_key", client_public_key);
  record.field("client_secret_key", client_secret_key);
  record.field("key_tunnel_type", key_tunnel_type);
  record.field("masque_pkix", masque_pkix);
  // Left out of the record while there is none.
  record.field("last_handshake", last_handshake).omit_unset();
}

EdgeTunnelRegistration EdgeTunnelRegistration::of(const registration::Registration& registration,
                                                  std::optional<settings::PkixConfig> masque_pkix) {
  // The last handshake is not filled in and stays empty; a caller that knows one has to set it on
  // the result.
  return {.id = registration.config.registration_id,
          .server_public_key = registration.config.public_key,
          .client_public_key = registration.secrets.public_key,
          .client_secret_key = registration.secrets.secret_key,
          .key_tunnel_type = registration.config.tunnel_key_data.tunnel_type,
          .masque_pkix = std::move(masque_pkix)};
}

}  // namespace edge_dialer
