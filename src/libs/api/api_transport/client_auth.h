#pragma once

#include "api_session/session_context.h"
#include "api_transport/vayl_api_error.h"
#include "async/task.h"
#include "tls/client_config.h"

namespace api_transport {

using ClientAuth = std::shared_ptr<const tls::ClientCertificate>;

// Opens the registration's key in the hardware, by which the service recognises the device in
// addition to its token. Null for a registration that has none.
async::Task<std::expected<ClientAuth, ClientCreationError>> client_auth_for_session(
    api_session::MaybeSessionContext context);

}  // namespace api_transport
