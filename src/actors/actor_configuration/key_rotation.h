#pragma once

#include "actor_configuration/api_requests.h"
#include "api_endpoints/registration_upkeep.h"
#include "backoff/backoff.h"

namespace actor_configuration {

class ActiveRegistration;

// Replaces the tunnel's keys. The new pair is stored among the registration's spare keys before it
// is sent, because the service may take it although its answer is lost: over WireGuard the new key
// ends the tunnel through which the answer would come. The pair comes into force
//
//   with the answer                 also if nothing else in it can be read or stored
//   with the next fetch             if the service names its key
//
// and until then the tunnel tries the spare keys when the edge refuses those in force. A consumer's
// WireGuard tunnel reconnects after three seconds without an answer, and the registration is
// fetched.
//
// If the service names a key that the device does not have, the keys are rotated again, with pauses
// that grow. Clients that have asked for a rotation wait for this.
class KeyRotation {
 public:
  KeyRotation(State& state, ApiRequests& api, ActiveRegistration& active, bus::Inbox& inbox);

  // Without `keys`, makes keys for the tunnel protocol of the settings. Several places can notice
  // the same change, so this does nothing while a rotation with the same goal is running.
  Task<> spawn(registration::Registration registration,
               std::optional<registration::RegistrationTunnelKeys> keys = std::nullopt);
  // Rotates the keys of a registration that lacks the override codes, which the answer brings. Does
  // nothing if the new keys cannot be stored, or while it is open which keys the service has.
  Task<> renew();
  // Rotates the keys because the service has none of ours, or some for another tunnel protocol than
  // the settings. The first time at once.
  void repair();
  // To be called when the service has our keys, which are of this kind. Takes a repair back.
  void on_keys_confirmed(const registration::RegistrationTunnelKeys& keys);

  // The event that the run loop waits for: a repair that is due, or an answer that is overdue.
  auto next() {
    return async::on(async::Sleep(std::min(next_repair_, answer_due_)), [this] {
      return answer_due_ <= async::now() ? leave_silent_tunnel() : begin_repair();
    });
  }

  // The spare keys whose rotations have ended without an answer.
  std::vector<registration::TunnelClientPublicKey> keys_in_doubt() const;
  // The number of rotations that had no answer. Each is a reason to fetch the registration.
  std::uint64_t lost_answers() const { return lost_answers_; }

  // To be called when a fetch has ended and its answer, if there is one, has been acted upon.
  void on_registration_fetched();

 private:
  using Request = api_endpoints::RotateKeysRequest;
  using Goal = std::pair<identifiers::RegistrationId, registration::RegistrationTunnelKeys>;
  struct Running {
    Goal goal;
    registration::TunnelClientPublicKey key;
  };

  // A client whose rotation got no answer.
  struct Waiting {
    Responder respond;
    IpcResponse failure;
    registration::TunnelClientPublicKey key;
  };

  Served on_rotate_keys(ConfigRequest<request::RotateKeys>);
  Task<> begin_repair();
  Task<> leave_silent_tunnel();
  Task<bool> keep(registration::TunnelClientKeys keys);
  void forget(const registration::TunnelClientPublicKey& key);
  bool is_running(const registration::TunnelClientPublicKey& key) const;
  StateRequestOutcome call(Request request);
  std::shared_ptr<const Running> latest() const;  // or null
  Task<> conclude(Answered<Request> answered, Responder respond);
  Task<IpcResponse> on_answer(Answered<Request> answered);
  Task<> use_token(std::string registration_id, std::optional<identifiers::ApiToken> token);
  Task<IpcStatus> apply(std::shared_ptr<const Request> request,
                        api_endpoints::VaylRegistrationResponse response);
  Task<> use_keys_alone(std::shared_ptr<const Request> request,
                        api_endpoints::VaylRegistrationResponse response);
  bool is_protocol_due() const;
  void doubt_keys();
  Task<> reconnect();
  // Without a response, each learns whether its own keys are in force.
  void answer_clients(const std::optional<IpcResponse>& response);
  registration::RegistrationTunnelKeys configured_keys() const;

  State& state_;
  ApiRequests& api_;
  ActiveRegistration& active_;
  // The latest comes last. Each is kept alive by the handler that waits for its answer.
  std::vector<std::weak_ptr<const Running>> running_;
  std::vector<Waiting> waiting_;
  std::uint64_t lost_answers_ = 0;
  async::Instant answer_due_ = async::never;  // to the latest rotation, over WireGuard
  async::Instant next_repair_ = async::never;
  async::Instant earliest_repair_{};
  backoff::Delays repair_pauses_;
};

}  // namespace actor_configuration
