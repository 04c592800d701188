// The roots that the system trusts, changed through its tool `security`.

#pragma once

#include <set>

#include "async/task.h"
#include "cert_utils/cert_pem.h"
#include "root_ca/custom_cert_error.h"

namespace root_ca {

// Empty when the system's roots cannot be read.
async::Task<std::optional<std::set<cert_utils::CertPem>>> system_roots();

// Adds all certificates concurrently and returns the first failure. It is no failure when the
// system asks the user to confirm the trust.
async::Task<Result<>> write_to_store(std::set<cert_utils::CertPem> certificates);

// Returns the certificates that could not be removed; the reasons are logged.
async::Task<std::set<cert_utils::CertPem>> delete_from_store(
    std::set<cert_utils::CertPem> certificates);

}  // namespace root_ca
