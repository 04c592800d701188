#pragma once

#include <optional>

#include "async/watch.h"
#include "bus/actor.h"
#include "network_info/messages.h"
#include "registration/messages.h"
#include "timing/date_time.h"

namespace actor_tpm_cert_renewal {

struct CertInfo {
  identifiers::RegistrationId registration_id;
  timing::DateTime not_before;
  RECORD(CertInfo);

  // None for a registration without a certificate that can be read.
  static std::optional<CertInfo> from_reg(const registration::Registration& registration);
};

// Has the configuration actor renew the certificate of the hardware key once that is 14 days old.
// The actor looks soon after the start, soon after the system has woken, and every hour. It asks
// each time until a registration with a newer one is published.
class TpmCertRenewalActor : public bus::Actor {
 public:
  explicit TpmCertRenewalActor(
      const async::WatchReceiver<registration::RegistrationState>& registration);

 private:
  async::Task<> run() override;
  void follow(const registration::RegistrationState& state);
  void on_power_status_changed(network_info::PowerStatusChanged update);
  async::Task<> tick();

  std::optional<CertInfo> cert_info_;
  async::Instant next_check_;
};

}  // namespace actor_tpm_cert_renewal
