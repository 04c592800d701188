#pragma once

#include "api_endpoints/registration_upkeep.h"
#include "api_transport/vayl_api_error.h"
#include "async/task.h"

namespace api_transport {

// Fetches a registration without the API actor. The daemon needs this at its start when only the
// secrets of a registration are left. Failures of the server or the network are retried for 30
// seconds; then the last one is returned.
async::Task<std::expected<api_endpoints::VaylRegistrationResponse, VaylApiError>>
fetch_registration_config(api_endpoints::GetRegistrationConfigRequest request);

}  // namespace api_transport
