#pragma once

#include "actor_configuration/api_requests.h"
#include "api_endpoints/registration_upkeep.h"

namespace actor_configuration {

class ActiveRegistration;

// Replaces the tunnel's keys. The new ones exist only in the request until the device API has
// answered that it has them.
//
// The answer may be lost: over WireGuard the new key ends the tunnel through which it would come.
// The next fetch finds out which key the service has, and causes another rotation if that is not
// ours. Clients that have asked for a rotation wait for this.
class KeyRotation {
 public:
  KeyRotation(State& state, ApiRequests& api, ActiveRegistration& active, bus::Inbox& inbox);

  // Without `keys`, makes keys for the tunnel protocol of the settings. Several places can notice
  // the same change, so this does nothing while a rotation with the same goal is running.
  void spawn(const registration::Registration& registration,
             std::optional<registration::RegistrationTunnelKeys> keys = std::nullopt);

  // Whether a rotation is still running that will bring this key.
  bool is_bringing(const registration::TunnelClientPublicKey& key) const;

  // Whether a rotation has got no answer, and no fetch has told since then which key the service
  // has. The tunnel may not connect until one does.
  bool is_key_in_doubt() const { return is_key_in_doubt_; }

  // To be called when a fetch has ended and its answer, if there is one, has been acted upon.
  void on_registration_fetched(bool is_current);

 private:
  using Request = api_endpoints::RotateKeysRequest;
  using Goal = std::pair<identifiers::RegistrationId, registration::RegistrationTunnelKeys>;
  struct Running {
    Goal goal;
    registration::TunnelClientPublicKey key;
  };

  Served on_rotate_keys(ConfigRequest<request::RotateKeys>);
  StateRequestOutcome call(Request request);
  std::shared_ptr<const Running> latest() const;  // or null
  Task<> conclude(Answered<Request> answered, Responder respond);
  Task<IpcResponse> on_answer(Answered<Request> answered);
  Task<IpcStatus> apply(std::shared_ptr<const Request> request,
                        api_endpoints::VaylRegistrationResponse response);
  void doubt_keys();
  Task<> reconnect();
  // Without a response, each gets the failure of its own rotation.
  void answer_clients(const std::optional<IpcResponse>& response);
  registration::RegistrationTunnelKeys configured_keys() const;

  State& state_;
  ApiRequests& api_;
  ActiveRegistration& active_;
  // The latest comes last. Each is kept alive by the handler that waits for its answer.
  std::vector<std::weak_ptr<const Running>> running_;
  // Clients whose rotation got no answer, and how it has failed.
  std::vector<std::pair<Responder, IpcResponse>> waiting_;
  bool is_key_in_doubt_ = false;
};

}  // namespace actor_configuration
