#pragma once

#include <list>

#include "actor_api/execution.h"
#include "actor_api/persistence.h"
#include "api_client/in_flight.h"
#include "async/task_set.h"
#include "machine/package_update.h"
#include "machine/power.h"

namespace actor_api {

// All requests that have arrived and are not answered yet. Only the actor's task uses this class.
// Each request that is sent runs in a task of its own, which shares only the RequestStatus with it.
//
//   a request is   when                                            and then
//   skipped        an update is installed, its endpoint limits     answered at once
//                  the rate, the same kind is running (Restrictive),
//                  or the service has refused its registration
//   waiting        the same kind is running (Coalesce)             answered as that one
//   running        otherwise                                       answered, aborted, or kept
//   kept           its retries ran out, and its kind is persisted  comes anew with a later replay
//
// A replay sends one kept request of each kind, and the others when that has been answered. So a
// service that is down gets no more of them the longer it is.
class ApiHandler {
 public:
  using Ended = async::TaskSet<RequestOutcome>::Ended;

  explicit ApiHandler(api_transport::ApiClientFactory clients) : clients_(std::move(clients)) {}

  void spawn_request(Pending pending);
  void replay();

  auto next_ended() { return tasks_.next(); }
  async::Task<> on_ended(Ended ended);

  // `stored` lists the registrations besides `active` whose requests are worth keeping.
  void set_registration(std::optional<identifiers::RegistrationId> active, RegistrationIds stored);
  void set_power_status(machine::PowerStatus status);
  void forget_connections() const { clients_.forget_connections(); }
  void set_package_update(machine::PackageUpdateState state) { package_update_ = state; }

  api_client::InFlightRequests in_flight_requests() const;
  std::size_t num_in_flight() const { return in_flight_.size(); }
  void abort_all();

 private:
  struct ApiCall {
    enum State : std::uint8_t { skipped, waiting, running };

    Pending pending;
    State state;
    std::uint64_t answering_task = 0;  // whose end answers it: another's if it waits
    bool is_aborted = false;
    api_request::RequestStatus status = {};
    timing::WallTime spawn_time;
    async::Instant began{};
    machine::WakeState wake_state;
  };

  // ---- Accepting requests ----
  bool meets_rate_limit(const Pending& pending) const;
  ApiCall* find_equivalent(const api_endpoints::ApiRequest& request);
  ApiCall new_call(Pending pending, ApiCall::State state) const;
  bool has_refused_session(const api_endpoints::ApiRequest& request) const;
  void skip(Pending pending, api_request::ApiRequestError why);
  void start(Pending pending);
  void abort(ApiCall& call);

  // ---- Handling their results ----
  async::Task<> handle_response(ApiCall call, RequestOutcome outcome);
  bool is_for_another_registration(const api_endpoints::ApiRequest& request) const;
  void answer(ApiCall call, RequestOutcome outcome);

  api_transport::ApiClientFactory clients_;
  std::optional<identifiers::RegistrationId> active_reg_id_;
  // The latest session that the service has refused as that of no registration. Some actors send a
  // last report when a registration goes, which would be refused too.
  struct Refusal {
    api_session::AnySessionContext session;
    registration::RegistrationInvalidatedReason reason{};
  };
  std::optional<Refusal> refusal_;
  machine::WakeState wake_state_ = machine::WakeState::Awake;
  machine::PackageUpdateState package_update_ = machine::PackageUpdateState::Idle;
  PersistenceManager persistence_;
  std::list<ApiCall> in_flight_;  // waiting and running, oldest first
  async::TaskSet<RequestOutcome> tasks_;
};

}  // namespace actor_api
