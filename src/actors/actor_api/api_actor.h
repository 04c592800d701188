#pragma once

#include "actor_api/api_handler.h"
#include "async/watch.h"
#include "bus/actor.h"
#include "daemon_status/messages.h"
#include "registration/messages.h"

namespace actor_api {

// Every request to the device API passes through this actor (api_client/api_client.h). It decides,
// one at a time, which are sent (api_handler.h), and never waits for the network itself. Requests
// that were kept for later are tried again 15 seconds after its start, and then every five minutes.
// Connections are not used again once the network has changed or the tunnel has come or gone. When
// the actor ends, all that is under way or kept ends with it.
class ApiActor : public bus::Actor {
 public:
  // `registration` is read once; its changes come over the bus.
  explicit ApiActor(
      const async::WatchReceiver<registration::RegistrationState>& registration,
      api_transport::ApiClientFactory clients = api_transport::default_client_factory());

 private:
  using Cancel = api_client::CancelInFlightRequests;

  async::Task<> run() override;

  async::Task<> on_registration_changed(registration::RegistrationChanged update);
  void on_status_changed(const daemon_status::StatusChanged& update);
  async::Task<> on_request_ended(ApiHandler::Ended ended);
  void on_cancel(Cancel request, bus::Reply<Cancel> reply);
  void on_grace_expired();
  void complete_cancel(std::size_t cancelled);

  ApiHandler handler_;
  bool is_connected_ = false;
  async::Interval replay_timer_;
  std::optional<bus::Reply<Cancel>> pending_cancel_;
  async::Instant cancel_deadline_ = async::never;  // when a pending cancellation aborts requests
};

}  // namespace actor_api
