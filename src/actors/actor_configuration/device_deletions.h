#pragma once

#include "actor_configuration/api_requests.h"
#include "api_endpoints/registration_upkeep.h"
#include "async/oneshot.h"
#include "backoff/backoff.h"

namespace actor_configuration {

// Has the service delete the devices whose registrations this Mac gives up. Nobody else could ask
// for that. So each deletion is noted in the keychain before anything else happens, and stays there
// until the service has answered: if the daemon ends before that, the next one asks.
//
// The API actor repeats a request while the service is silent. A request that fails otherwise is
// made again here, after pauses that grow: a server on the way refuses it, an update is being
// installed, or the hardware key cannot be used before a user has logged in. The hardware key lies
// wrapped in what is noted, so the request does not depend on the table of hardware keys.
class DeviceDeletions {
 public:
  // Receives whether the service has answered, when the request has ended. Nobody has to wait for
  // it. Closes if the deletion is requested anew before that.
  using Answer = async::OneshotReceiver<bool>;

  DeviceDeletions(const State& state, ApiRequests& api) : state_(state), api_(api) {}

  // Also forgets the hardware key and the virtual network of the registration. The caller still has
  // to clear the state and the store.
  Task<Answer> request(registration::RegistrationSecrets secrets, async::Duration delay = {});
  // The same for a registration in one of the store's slots, which is cleared. A copy of the active
  // registration only leaves the slot.
  Task<> request_stored(settings::Organization organization, std::string user,
                        vayl_storage::RegistrationCacheType slot);
  // Requests all deletions that have no answer yet, also those that an earlier daemon has noted.
  Task<std::vector<Answer>> request_all();

  // The event that the run loop waits for: a request that is due.
  auto next() {
    return async::on(async::Sleep(next_due()), [this] { send_due(); });
  }

 private:
  using Request = api_endpoints::DeleteRegistrationRequest;
  using Reply = std::optional<async::OneshotSender<bool>>;

  struct Pending {
    identifiers::RegistrationId id;
    Request request;
    backoff::Delays pauses;
    async::Instant due = async::never;  // never while the request is running
    Reply reply = {};                   // to whoever waits for the next request
  };

  Pending* find(const identifiers::RegistrationId& id);  // or null
  Pending& find_or_add(const registration::RegistrationSecrets& secrets);
  static Answer schedule(Pending& pending, async::Duration delay);
  async::Instant next_due() const;
  void send_due();
  Task<> on_ended(Answered<Request> answered, Reply reply);

  const State& state_;
  ApiRequests& api_;
  std::vector<Pending> pending_;
};

}  // namespace actor_configuration
