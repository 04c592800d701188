#pragma once

#include "tls_utilities/tls.h"

namespace tls_utilities {

// How the checks of TLS connections connect.
struct TlsConnectionCheck {
  tls::ClientConfig config = actually_reasonable_config();
};

}  // namespace tls_utilities
