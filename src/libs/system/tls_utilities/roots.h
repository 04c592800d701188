#pragma once

#include <openssl/x509.h>

#include "error/error.h"

// The authorities whose certificates servers must have, for contexts of BoringSSL.
namespace tls_utilities {

// Authorities that the installation has (paths::builtin_roots_path): the public web's, as they
// were when it was built. Without that file nobody is trusted.
bssl::UniquePtr<X509_STORE> builtin_roots();
// The authorities that this computer trusts now. Reads files.
error::Result<bssl::UniquePtr<X509_STORE>> system_roots();

}  // namespace tls_utilities
