#pragma once

#include <list>
#include <map>
#include <unordered_set>
#include <vector>

#include "api_client/messages.h"
#include "api_request/request_status.h"

namespace actor_api {

// A request, and the channel on which its caller waits for the answer.
struct Pending {
  uuid::Uuid id;
  api_endpoints::ApiRequest request;
  async::OneshotSender<api_client::ApiActorResponse> reply;
  std::optional<timing::WallTime> expiration_time = {};  // from when it was first kept
  bool is_probe = false;  // others of its kind are kept until it has been answered
};

using RegistrationIds = std::unordered_set<identifiers::RegistrationId>;

// Keeps uploads that have failed for a passing reason until they are sent again. They are in memory
// only: at most twenty of each kind and registration, for at most a day. Whoever waits for one that
// is dropped sees the channel close.
class PersistenceManager {
 public:
  // Gives the request back unless it is kept.
  std::optional<Pending> persist_request(Pending pending, const api_request::BackoffError& failure);

  // If exactly one request of the same kind is kept and can be merged, it is merged into `pending`.
  void batch_request(Pending& pending);

  // Returns one request of each kind, to find out whether the service is well again: those of this
  // registration after those that belong to no registration.
  std::vector<Pending> extract_probes(
      const std::optional<identifiers::RegistrationId>& registration);
  // Returns the others, once a probe has been answered.
  std::vector<Pending> extract_kind_of(const api_endpoints::ApiRequest& probe);

  // Requests of other registrations are dropped, and not kept from now on.
  void retain(RegistrationIds valid);

 private:
  // Not set for requests that need no registration.
  using Namespace = std::optional<identifiers::RegistrationId>;
  struct Queue {
    Namespace owner;
    std::string_view request_name;
    std::multimap<timing::WallTime, Pending> by_expiry = {};
    std::size_t probes = 0;  // so that they take turns: one may fail for a reason of its own

    void drop_expired();
  };

  std::expected<void, std::string> may_keep(const Pending& pending) const;
  Queue& queue_of(const api_endpoints::ApiRequest& request);

  std::list<Queue> queues_;  // a handful
  RegistrationIds valid_registration_ids_;
};

}  // namespace actor_api
