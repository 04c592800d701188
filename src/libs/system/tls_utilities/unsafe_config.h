#pragma once

#include "tls/client_config.h"

namespace tls_utilities {

// Takes any certificate, whoever has issued it, for whatever name and time; the server must hold
// its key. Only for callers that know the certificate and compare it, or that ask for no secrets.
const tls::ClientConfig& no_client_or_fips_validation_config();

}  // namespace tls_utilities
