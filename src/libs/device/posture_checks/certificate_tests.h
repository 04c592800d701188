// The conditions that a rule can set for a certificate. Each logs why it is not met.

#pragma once

#include <openssl/x509.h>

#include "device_posture/posture_check.h"

namespace posture_checks {

// CN=a, O=b + OU=c
std::string name_text(const X509_NAME& name);

bool cert_is_expired(const X509& certificate);  // or not valid yet
// Checks only the signature: no names are compared, and no chain is built.
bool cert_is_issued_by(X509& certificate, X509& issuer);
// Whether the certificate has all of the values.
bool cert_has_extended_key_attributes(const X509& certificate,
                                      const std::vector<device_posture::ExtendedKeyUsage>& usages);
// Whether the certificate has one of the values; true if there are none.
bool cert_has_subject_alternative_name(const X509& certificate,
                                       const std::vector<std::string>& names);

}  // namespace posture_checks
