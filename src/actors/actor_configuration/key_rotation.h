#pragma once

#include "actor_configuration/api_requests.h"
#include "api_endpoints/registration_upkeep.h"

namespace actor_configuration {

class ActiveRegistration;

// Replaces the tunnel's keys. The new ones exist only in the request until the device API has
// answered that it has them.
class KeyRotation {
 public:
  KeyRotation(State& state, ApiRequests& api, ActiveRegistration& active, bus::Inbox& inbox);

  // Without `keys`, makes keys for the tunnel protocol of the settings. Several places can notice
  // the same change, so this does nothing while a rotation with the same goal is running.
  void spawn(const registration::Registration& registration,
             std::optional<registration::RegistrationTunnelKeys> keys = std::nullopt);

  // Whether the latest rotation is still running and will bring this key.
  bool is_bringing(const registration::TunnelClientPublicKey& key) const;

 private:
  using Request = api_endpoints::RotateKeysRequest;
  using Goal = std::pair<identifiers::RegistrationId, registration::RegistrationTunnelKeys>;
  struct Running {
    Goal goal;
    registration::TunnelClientPublicKey key;
  };

  Served on_rotate_keys(ConfigRequest<request::RotateKeys>);
  StateRequestOutcome call(Request request);
  Task<IpcResponse> on_answer(Answered<Request> answered);
  Task<IpcStatus> apply(std::shared_ptr<const Request> request,
                        api_endpoints::VaylRegistrationResponse response);
  void doubt_keys();
  registration::RegistrationTunnelKeys configured_keys() const;

  State& state_;
  ApiRequests& api_;
  ActiveRegistration& active_;
  std::weak_ptr<const Running> latest_;  // kept alive by the handler that waits for its answer
};

}  // namespace actor_configuration
