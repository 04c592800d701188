#pragma once

#include <set>
#include <string>

#include "async/task.h"
#include "cert_utils/cert_pem.h"
#include "root_ca/custom_cert_error.h"

namespace root_ca {

// The file in which the daemon lists the account's root certificates for everybody.
std::string installed_certs_path();

// Reads the certificates in that file; none when there is no file. Any user may ask.
async::Task<Result<std::set<cert_utils::CertPem>>> get_installed_certs();

}  // namespace root_ca
