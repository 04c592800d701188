#pragma once

#include "actor_configuration/active_registration.h"
#include "api_endpoints/registration_upkeep.h"
#include "daemon_status/messages.h"

namespace actor_configuration {

// Tells the device API of an organisation what this Mac is, when the daemon starts and each time
// the tunnel connects. The same is told once an hour at most. The API answers with the
// registration.
class DeviceDescription {
 public:
  DeviceDescription(const State& state, ApiRequests& api, ActiveRegistration& active,
                    bus::Inbox& inbox);

  // `source` is the connected tunnel's local address, which tells the primary interface.
  Task<> send(std::optional<ip::Address> source);

 private:
  using Request = api_endpoints::PatchRegistrationRequest;

  Task<> on_status_changed(daemon_status::StatusChanged update);
  Task<IpcResponse> on_answered(Answered<Request> answered,
                                registration::TunnelClientPublicKey key_when_asked);

  const State& state_;
  ApiRequests& api_;
  ActiveRegistration& active_;
  bool is_connected_ = false;
  std::shared_ptr<const Request> told_;  // the latest that was answered; null at first
  async::Instant told_at_{};
};

}  // namespace actor_configuration
