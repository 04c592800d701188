/*
 * Renews the certificate of a registration whose key is in hardware. The request handler has a
 * signing request built from the existing key and sends it; the answer handler checks the new
 * certificate against the public key that was sent, and hands a changed copy of the registration
 * to ActiveRegistration.
 */
#include "actor_configuration/certificate_renewal.h"

#include "actor_configuration/hardware_key.h"
#include "cert_manager/x509.h"
#include "error/try.h"
#include "events/log.h"

namespace actor_configuration {

using api_endpoints::RenewApiCertificateRequest;

namespace {

// In doubt the answer is no: a registration without a hardware key, a certificate that cannot be
// parsed and one without a readable end all count as not expired, so that none of them ends the
// registration.
bool has_expired(const registration::Registration& registration) {
  const auto* hardware =
      std::get_if<registration::Hardware>(&registration.secrets.registration_persistence);
  if (!hardware) return false;
  auto certificate = hardware->certificate.to_boring();
  if (!certificate) return false;
  auto end = cert_manager::not_after(**certificate);
  return end && *end < timing::DateTime(async::wall_now());
}

// A refusal alone does not end the registration. A 403 while the certificate has a day left is
// only reported to the client; the same 403 a day after its end gives the registration up.
bool is_refusal(const api_request::ApiRequestError& error) {
  const auto* refused = std::get_if<api_request::ApiError>(&error);
  return refused && (refused->status_code == 401 || refused->status_code == 403);
}

}  // namespace

CertificateRenewal::CertificateRenewal(State& state, ApiRequests& api, ActiveRegistration& active,
                                       bus::Inbox& inbox)
    : state_(state), api_(api), active_(active) {
  serve(inbox, this, &CertificateRenewal::on_renew);
}

Served CertificateRenewal::on_renew(ConfigRequest<request::RenewApiCertificate>) {
  CO_TRY(state_.ensure_not_frozen());
  auto session = CO_TRY(state_.get_session_details_for_gf());
  const auto* hardware = std::get_if<registration::Hardware>(&session.registration_persistence);
  if (!hardware) co_return IpcStatus::InvalidAccountType;
  auto key = co_await request_for_key(hardware->key_id);
  if (!key) {
    LOG_ERROR("Failed to build renewal CSR from existing TPM key").with("err", key.error());
    co_return IpcStatus::TpmError;
  }
  co_return api_.call(
      RenewApiCertificateRequest{session, key->csr, key->public_key_der, key->key_id},
      [this](auto answered) { return on_renewed(std::move(answered)); });
}

Task<IpcResponse> CertificateRenewal::on_renewed(Answered<RenewApiCertificateRequest> answered) {
  // If the request carries a session, ApiRequests has checked just before this call that its
  // registration is still active.
  auto active = state_.any_registration();
  if (!answered.result) {
    const auto& error = answered.result.error();
    // No request will ever be accepted again, so nothing else could tell that to the user.
    if (is_refusal(error) && has_expired(*active)) {
      LOG_ERROR("Ending the registration, as its API certificate has expired and is refused")
          .with("registration_id", active->secrets.registration_id);
      co_await active_.handle_invalidated(
          active->secrets, active->config.config_name(),
          registration::RegistrationInvalidatedReason::PersistenceMismatch);
    }
    // The client gets the service's own error, also when the registration has just been ended
    // because of it.
    co_return IpcStatus::of(error);
  }
  auto certificate = validate_server_mtls_cert(answered.result->mtls.certificate,
                                               answered.request->csr_public_key_der);
  if (!certificate) {
    LOG_ERROR("RenewApiCertificate response failed cert validation")
        .with("err", certificate.error());
    co_return IpcStatus::InvalidApiResponse;
  }
  // Changes only the persistence, and in a copy. The key ID comes from the request, not from the
  // active registration, so that it belongs to the key that the certificate was checked against.
  auto renewed = *active;
  renewed.secrets.registration_persistence =
      registration::Hardware{answered.request->tpm_key_id, *certificate};
  co_return co_await active_.take_answer(std::move(renewed));
}

}  // namespace actor_configuration
