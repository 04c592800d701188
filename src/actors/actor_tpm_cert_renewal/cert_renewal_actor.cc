#include "actor_tpm_cert_renewal/cert_renewal_actor.h"

#include "bus/send.h"
#include "cert_manager/x509.h"
#include "events/log.h"
#include "record/describe.h"
#include "registration/registration.h"
#include "vayl_ipc/messages.h"

namespace actor_tpm_cert_renewal {

using namespace std::chrono_literals;
using async::Task;
using registration::RegistrationState;

namespace {

// Some Macs are never awake for an hour. By then there is a network, if there is one at all.
constexpr auto check_after_start = 30s;
constexpr auto check_period = 1h;
constexpr std::chrono::days renewal_age{14};
constexpr auto renewal_timeout = 30s;

}  // namespace

DESCRIBE_RECORD(CertInfo) {
  record.field("registration_id", registration_id);
  record.field("not_before", not_before);
}

std::optional<CertInfo> CertInfo::from_reg(const registration::Registration& registration) {
  const auto* hardware =
      std::get_if<registration::Hardware>(&registration.secrets.registration_persistence);
  if (!hardware) return std::nullopt;
  auto der = cert_manager::X509CertificateBuffer::from_pem(hardware->certificate.to_text());
  if (!der) {
    LOG_WARN("Failed to parse mTLS cert PEM for renewal scheduling").with("err", der.error());
    return std::nullopt;
  }
  auto decoded = der->try_decode();
  auto not_before =
      decoded ? cert_manager::not_before(**decoded) : std::unexpected(decoded.error());
  if (!not_before) {
    LOG_WARN("Failed to decode mTLS cert X.509 body for renewal scheduling")
        .with("err", not_before.error());
    return std::nullopt;
  }
  return CertInfo{registration.secrets.registration_id, *not_before};
}

TpmCertRenewalActor::TpmCertRenewalActor(
    const async::WatchReceiver<RegistrationState>& registration)
    : Actor(bus::ActorName::TpmCertRenewal), next_check_(async::after(check_after_start)) {
  LOG_DEBUG("Initializing TPM cert renewal actor");
  follow(registration.value());
  inbox.handle([this](const registration::RegistrationChanged& update) { follow(update.state); });
  inbox.handle(this, &TpmCertRenewalActor::on_power_status_changed);
}

Task<> TpmCertRenewalActor::run() {
  while (inbox.is_open()) {
    co_await async::select_fair(
        inbox.next(), async::on(async::sleep_until(next_check_), [this] { return tick(); }));
  }
}

// However often the system wakes, a check that is due sooner is not put off.
void TpmCertRenewalActor::on_power_status_changed(network_info::PowerStatusChanged update) {
  if (update.status == machine::PowerStatus::Wakeup)
    next_check_ = std::min(next_check_, async::after(check_after_start));
}

void TpmCertRenewalActor::follow(const RegistrationState& state) {
  auto registration = state.get_registration();
  cert_info_ = registration ? CertInfo::from_reg(*registration) : std::nullopt;
}

Task<> TpmCertRenewalActor::tick() {
  next_check_ = async::after(check_period);
  if (!cert_info_ || cert_info_->not_before > timing::DateTime(async::wall_now() - renewal_age))
    co_return;
  LOG_DEBUG("mTLS cert is ready for renewal").with("cert_info", *cert_info_);
  auto reply = co_await bus::ask(vayl_ipc::ConfigRequest<vayl_ipc::request::RenewApiCertificate>{},
                                 renewal_timeout);
  if (!reply) {
    LOG_ERROR("Failed to issue API request with API Actor for cert renewal")
        .with("err", reply.error())
        .with("cert_info", *cert_info_);
  } else if (reply->is_success()) {
    LOG_INFO("Scheduled mTLS cert renewal succeeded");
  } else {
    LOG_ERROR("Cert renewal failed").with("error_response", *reply).with("cert_info", *cert_info_);
  }
}

}  // namespace actor_tpm_cert_renewal
