// The account's certificates as PEM files for people to read.

#pragma once

#include <map>

#include "async/task.h"
#include "cert_utils/certificate.h"

namespace root_ca {

using AccountCertificates = std::map<cert_utils::CertPem, cert_utils::AccountCertificate>;

// One text with all certificates, each after lines with its fingerprint, issuer and expiry.
std::string format_multiple_cert_for_pem_file(const AccountCertificates& certificates);

// Writes one file for each certificate, named by its id. Failures are logged.
async::Task<> attempt_writing_certs_as_separate_pem_files(std::string destination,
                                                          AccountCertificates certificates);

}  // namespace root_ca
