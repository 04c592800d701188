// The roots that the system trusts, changed through its tool `security`.

#pragma once

#include <set>

#include "async/task.h"
#include "cert_utils/cert_pem.h"
#include "root_ca/custom_cert_error.h"

namespace root_ca {

// Nothing when they cannot be read.
async::Task<std::optional<std::set<cert_utils::CertPem>>> system_roots();

// Adds all at the same time, and tells the first failure. That the system wants its user to confirm
// the trust is none.
async::Task<Result<>> write_to_store(std::set<cert_utils::CertPem> certificates);

// Tells which are still trusted; why is logged.
async::Task<std::set<cert_utils::CertPem>> delete_from_store(
    std::set<cert_utils::CertPem> certificates);

}  // namespace root_ca
