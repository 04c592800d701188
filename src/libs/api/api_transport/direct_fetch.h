#pragma once

#include "api_endpoints/registration_upkeep.h"
#include "api_transport/vayl_api_error.h"
#include "async/task.h"

namespace api_transport {

// Fetches a registration without the API actor: for the start of the daemon, when only the secrets
// are left. Failures of the server or of the network are tried again, and after 30 seconds it gives
// up with the last one.
async::Task<std::expected<api_endpoints::VaylRegistrationResponse, VaylApiError>>
fetch_registration_config(api_endpoints::GetRegistrationConfigRequest request);

}  // namespace api_transport
