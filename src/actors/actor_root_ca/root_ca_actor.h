#pragma once

#include <memory>

#include "api_client/api_client.h"
#include "api_endpoints/account.h"
#include "async/watch.h"
#include "backoff/backoff.h"
#include "bus/actor.h"
#include "registration/messages.h"

namespace actor_root_ca {

// Has the system trust the root certificates that the device API lists for the organisation, and
// none for a consumer. It asks at its start and when the registration changes, and again after a
// failure, with pauses that grow. Without a registration the certificates stay as they are.
class RootCaActor : public bus::Actor {
 public:
  explicit RootCaActor(const async::WatchReceiver<registration::RegistrationState>& registration);

 private:
  async::Task<> run() override;
  async::Task<> handle_registration_changed(registration::RegistrationChanged update);
  async::Task<> handle_fetch_and_install_request(registration::PullNewRegistrationConfig);
  async::Task<> fetch_certificates();
  async::Task<> on_certificates(
      api_client::ApiClientResponse<api_endpoints::GetCertificates> response);
  void finish(bool is_done);

  std::shared_ptr<const registration::Registration> registration_;  // the last acted on, or null
  api_client::ApiClient api_;
  backoff::Delays pauses_;
  async::Instant next_attempt_ = async::never;  // set after a failure
};

}  // namespace actor_root_ca
