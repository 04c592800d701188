/*
 * Keeps a client certificate in the keychain for as long as the connection lasts. At the start a
 * stored certificate is taken, or a new key is made and the service signs its request; then a
 * background task takes over with the expiry and repeats the signing ahead of it. An error that
 * says the keychain awaits the user's logon is retried every few seconds, both at the start and in
 * the background. Other errors of a rotation end the startup or the task.
 */
#include "posture_identity/identity_provider.h"

#include <algorithm>

#include "api_client/api_client.h"
#include "api_endpoints/credentials.h"
#include "async/blocking.h"
#include "cert_manager/identity.h"
#include "error/try.h"
#include "events/log.h"
#include "registration/registration_info.h"

namespace posture_identity {
namespace {

using namespace std::chrono_literals;
using async::Task;
using cert_manager::X509CertError;
using connection_errors::VaylRuntimeError;
using connection_errors::VaylStartupError;
using registration::Registration;
using Expiry = error::Result<timing::DateTime>;  // of the identity that the keychain has now

constexpr auto retry_period = 5s;
constexpr auto renew_ahead = 120s;

bool awaits_logon(const error::Error& error) {
  const auto* of_store = error.as<X509CertError>();
  return of_store && of_store->kind == X509CertError::Kind::AwaitUserLogon;
}

// Only the registration of one user among several carries the device's id. For any other, the
// registration's own id is the device's.
error::Result<std::string> get_device_id(const Registration& registration) {
  if (!registration.config.organization())
    return std::unexpected("Device posture only mode needs a Guild registration");
  return registration.to_registration_info(std::nullopt).device_id.to_text();
}

// Blocks.
Expiry replace_identities(const secret::Bytes& private_key, const std::string& certificate) {
  auto expiry = cert_manager::store_identity(private_key, certificate);
  if (!expiry) {
    LOG_WARN("Failed to store identity").with("err", expiry.error());
    return std::unexpected(expiry.error());
  }
  auto deleted = cert_manager::delete_certs_from_store(
      cert_manager::identity_unit, TRY(cert_manager::X509CertificateBuffer::from_pem(certificate)));
  if (!deleted) {
    LOG_WARN("Failed to delete certs from store with OU 'GF-Client'").with("err", deleted.error());
    return std::unexpected(deleted.error());
  }
  return *expiry;
}

// Makes a new key each time and sends the signing request, not the private key, to the service.
// The keychain work blocks, so it runs away from the async threads, with its own copies of key and
// certificate.
Task<Expiry> rotate_identity(std::shared_ptr<const Registration> registration) {
  auto session = CO_TRY(api_session::GuildSessionContext::try_from(
      api_session::MaybeSessionContext::from(*registration)));
  auto fresh = CO_TRY(cert_manager::generate_key_and_csr(CO_TRY(get_device_id(*registration))));
  auto response =
      co_await api_client::spawn_and_wait(api_endpoints::DpSignatureRequest{session, fresh.csr});
  std::string certificate = CO_TRY(std::move(response.result)).certificate;
  co_return co_await async::blocking(
      [key = fresh.private_key, certificate] { return replace_identities(key, certificate); });
}

cert_manager::Result<timing::DateTime> expiry_of(
    const cert_manager::X509CertificateBuffer& stored) {
  return cert_manager::not_after(*TRY(stored.try_decode()));
}

// An identity that has expired will do: it is replaced in a moment.
Task<Expiry> find_or_make_identity(std::shared_ptr<const Registration> registration) {
  std::string device_id = CO_TRY(get_device_id(*registration));
  auto stored = co_await async::blocking([device_id] { return cert_manager::get_cert(device_id); });
  if (!stored) {
    LOG_WARN("Failed to get cert").with("e", stored.error()).with("device_id", device_id);
    // Returned before a new key is made or the service is asked; the caller tries again later.
    // After any other lookup error a new identity is made.
    if (awaits_logon(stored.error())) co_return std::unexpected(stored.error());
  } else if (*stored) {
    auto expiry = expiry_of(**stored);
    if (expiry) co_return *expiry;
    LOG_WARN("Failed to decode cert").with("e", expiry.error());
  }
  LOG_DEBUG("Generating new device-posture-only identity");
  co_return co_await rotate_identity(registration);
}

// Reads the calendar again every minute: timers stand still while the system sleeps, and anybody
// may set the date.
Task<> wait_for_renewal(timing::DateTime expiry) {
  // A certificate that expires at 12:00:00 is due as soon as the clock has passed 11:58:00.
  auto is_due = [expiry] { return expiry.time() < async::wall_now() + renew_ahead; };
  // Without this pause, a certificate that is already due when it arrives would make
  // maintain_mtls_identity ask for the next one in a tight loop.
  if (is_due()) co_return co_await async::sleep(retry_period);
  while (!is_due()) {
    async::Duration left = expiry.time() - async::wall_now() - renew_ahead;
    // With 47 hours left this sleeps one minute, with 30 seconds left 30 seconds. At exactly two
    // minutes before the expiry nothing is left but is_due is still false, and the lower bound
    // keeps the loop from spinning.
    co_await async::sleep(std::clamp<async::Duration>(left, 1s, 1min));
  }
}

Task<VaylRuntimeError> maintain_mtls_identity(timing::DateTime first_expiry,
                                              std::weak_ptr<const Registration> registration,
                                              daemon_status::ConnectingStatusUpdater status) {
  co_await wait_for_renewal(first_expiry);
  while (true) {
    auto current = registration.lock();
    if (!current) co_return VaylRuntimeError{VaylRuntimeError::UnableToUpdateMtlsStatus};

    status.advance_stage(daemon_status::EnsuringMtlsIdentity{});
    // Moving `current` gives the strong reference to the rotation alone, so the task does not keep
    // the registration alive while it waits for the next renewal.
    Expiry expiry = co_await rotate_identity(std::move(current));
    if (expiry) {
      LOG_INFO("Rotated device-posture-only identities.").with("not_after", *expiry);
      status.connected(std::nullopt);
      co_await wait_for_renewal(*expiry);
    } else if (awaits_logon(expiry.error())) {
      LOG_DEBUG("Failed to rotate identity, retrying in {}s", retry_period.count());
      // The next turn starts over with a new key and a new request. The status stays at the stage
      // set above until a rotation succeeds.
      co_await async::sleep(retry_period);
    } else {
      LOG_ERROR("Failed to rotate identity").with("error", expiry.error());
      co_return VaylRuntimeError{VaylRuntimeError::UnableToUpdateMtlsIdentitity};
    }
  }
}

}  // namespace

Task<connection_errors::StartupResult<>> MtlsIdentityProvider::ensure_mtls_identity(
    std::shared_ptr<const Registration> registration) {
  async::Interval ticks(retry_period, async::MissedTicks::skip);
  while (true) {
    co_await ticks.tick();
    Expiry expiry = co_await find_or_make_identity(registration);
    if (expiry) {
      // The task converts the registration to a weak reference and gets its own copy of the status
      // updater. An expiry in the past still completes the startup; the task then renews after
      // retry_period.
      tasks_.spawn("mTLS Identity", maintain_mtls_identity(*expiry, registration, status_));
      co_return {};
    }
    if (!awaits_logon(expiry.error())) {
      co_return std::unexpected(
          VaylStartupError{VaylStartupError::UnableToEnsureMtlsIdentity,
                           error::IoError(error::IoKind::other, expiry.error())});
    }
    LOG_WARN("Failed to ensure mTLS identity, retrying in {}s", retry_period.count());
  }
}

}  // namespace posture_identity
