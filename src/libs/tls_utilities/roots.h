#pragma once

#include <openssl/x509.h>

#include "error/error.h"

// The authorities whose certificates servers must have, for contexts of BoringSSL.
namespace tls_utilities {

// Those of the public web, as they were when this program was built.
bssl::UniquePtr<X509_STORE> builtin_roots();
// Those that this computer trusts now. Reads files.
error::Result<bssl::UniquePtr<X509_STORE>> system_roots();

}  // namespace tls_utilities
