// The identity of a device that only reports its posture: a key and the certificate that the
// service has issued for it, in the system's keychain. Everything here blocks.

#pragma once

#include "cert_manager/x509.h"
#include "secret/secret.h"

namespace cert_manager {

// The organisational unit of these identities, and of their issuer.
inline constexpr const char* identity_unit = "GF-Client";

struct KeyAndCsr {
  secret::Bytes private_key;  // P-256, as PKCS #8 in DER
  std::string csr;            // PEM
};
Result<KeyAndCsr> generate_key_and_csr(const std::string& common_name);

// A key and its certificate as a PKCS #12 file.
Result<std::vector<std::uint8_t>> staple_p12(const secret::Bytes& private_key,
                                             std::string_view certificate_pem,
                                             const std::string& password,
                                             const std::string& friendly_name);

// Tells when the certificate expires.
Result<timing::DateTime> store_identity(const secret::Bytes& private_key,
                                        std::string_view certificate_pem);
// The certificate of an identity: one whose private key the keychain has, too.
Result<std::optional<X509CertificateBuffer>> get_cert(const std::string& common_name);
// Deletes the identities whose issuer has this organisational unit, as many as it can.
Result<> delete_certs_from_store(std::string_view issuer_unit,
                                 const std::optional<X509CertificateBuffer>& except = std::nullopt);

}  // namespace cert_manager
