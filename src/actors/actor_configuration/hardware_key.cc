/*
 * Makes the hardware-bound key for a registration and ties the two together once the service has
 * issued a certificate. A new key is created and listed as orphaned, and a signing request for it
 * goes out with the enrolment; with the answer, the certificate is compared with the key, and the
 * key is then handed to the registration. A PendingHardwareKey carries the key's id and public key
 * from the first half to the second.
 */
#include "actor_configuration/hardware_key.h"

#include "bus/send.h"
#include "error/try.h"
#include "events/log.h"
#include "tpm/csr.h"
#include "tpm/messages.h"

namespace actor_configuration {

using api_endpoints::PendingHardwareKey;

namespace {

constexpr std::chrono::seconds upgrade_timeout{5};

// The public key is kept beside the signing request, because the certificate that comes back is
// compared with it.
Task<tpm::Result<PendingHardwareKey>> request_for(tpm::OpenedKey key) {
  auto builder = CO_TRY(co_await tpm::CertificateRequestBuilder::create(key));
  auto csr = CO_TRY(co_await builder.build_pem());
  co_return PendingHardwareKey{key.key_id(), builder.public_key_der(), std::move(csr)};
}

}  // namespace

Task<tpm::Result<PendingHardwareKey>> generate_registration_persistence() {
  tpm::TpmStore store;
  // Asked for the log line alone; a failure here does not stop the creation of the key.
  auto backend = co_await store.backend_info();
  auto key = CO_TRY(co_await store.create_key());
  // Comes before the signing request: if that fails, the key is already listed and does not stay
  // behind unnoticed.
  co_await bus::send(tpm::AddOrphanedKey{key.key_id()});
  auto pending = CO_TRY(co_await request_for(std::move(key)));
  LOG_DEBUG("Created CSR")
      .with("tpm_backend", backend ? record::to_debug(*backend) : backend.error().to_debug());
  co_return pending;
}

Task<tpm::Result<PendingHardwareKey>> request_for_key(device_keys::KeyId key_id) {
  auto key = CO_TRY(co_await tpm::TpmStore().open_key(std::move(key_id)));
  co_return co_await request_for(std::move(key));
}

error::Result<cert_utils::CertPem> validate_server_mtls_cert(
    const std::optional<std::string>& certificate,
    const std::vector<std::uint8_t>& public_key_der) {
  if (!certificate) return std::unexpected(error::Error("MissingCert"));
  auto pem = TRY(cert_utils::CertPem::from_text(*certificate), "InvalidCertPem");
  // A certificate whose key cannot be read counts as one for another key. With either, the device
  // could not prove that it holds the matching private key.
  if (auto key = pem.public_key_der(); !key || *key != public_key_der)
    return std::unexpected(error::Error("CertPubkeyMismatch"));
  return pem;
}

Task<Outcome<registration::Hardware>> upgrade_registration_persistence(
    PendingHardwareKey key, std::optional<std::string> certificate,
    identifiers::RegistrationId registration) {
  auto refuse = [](const error::Error& why, IpcStatus status) {
    LOG_ERROR("Failed to upgrade TPM-backed registration").with("err", why);
    return std::unexpected(status);
  };
  // Checked before the key is bound, so that an answer of no use leaves the key listed as
  // orphaned. The two failures differ for the client: a bad certificate is the service's answer, a
  // failed binding is a TpmError.
  auto pem = validate_server_mtls_cert(certificate, key.public_key_der);
  if (!pem) co_return refuse(pem.error(), IpcStatus::InvalidApiResponse);
  auto bound = co_await bus::ask(tpm::UpgradeTpmKey{registration, key.key_id}, upgrade_timeout);
  if (!bound)
    co_return refuse(error::Error(bound.error()).context("TpmUpgradeFailed"), IpcStatus::TpmError);
  co_return registration::Hardware{key.key_id, *pem};
}

}  // namespace actor_configuration
