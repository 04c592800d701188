#pragma once

#include "tls_utilities/tls.h"

namespace tls_utilities {

// The TLS configuration of connectivity checks.
struct TlsConnectionCheck {
  tls::ClientConfig config = actually_reasonable_config();
};

}  // namespace tls_utilities
