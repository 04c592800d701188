#pragma once

#include <memory>

#include "error/error.h"
#include "tls/client_config.h"

// The TLS configurations of the daemon as a client: ciphers, curves and trusted roots. All support
// TLS 1.3 and 1.2.
namespace tls_utilities {

// AES-256-GCM and the curves P-256 and P-384 only. Trusts the built-in roots.
tls::ClientConfig owned_fips_client_config(
    std::shared_ptr<const tls::ClientCertificate> certificate = nullptr);
// The same, but trusts what the computer trusts. Fails when that cannot be read, and reads files.
error::Result<tls::ClientConfig> owned_fips_platform_client_config(
    std::shared_ptr<const tls::ClientCertificate> certificate = nullptr);

// All that BoringSSL offers by itself, with the built-in roots: to find out whether a server can be
// reached and proves who it is.
tls::ClientConfig actually_reasonable_config();

// The same with what the computer trusts. Fails when that cannot be read, and reads files.
error::Result<tls::ClientConfig> platform_client_config();

}  // namespace tls_utilities
