#pragma once

#include "actor_configuration/active_registration.h"
#include "actor_configuration/fetch_times.h"
#include "api_endpoints/registration_upkeep.h"
#include "daemon_status/messages.h"
#include "managed_networks/messages.h"
#include "network_info/messages.h"

namespace actor_configuration {

// Asks the device API for the registration again when something suggests that it has changed.
//
//   ForceFetchRegistration                      in ten seconds, with all that come until then
//   the start, a push, a client, another        at once, in place of one that waits
//   managed network, a refused virtual network
//   an attempt to connect when it is due        the same, in the state RefreshInProgress
//   attempts to connect that have failed for    during the next one, and again after pauses that
//   ten seconds                                 grow: the edge may know another key than ours
//
// RefreshInProgress ends with the latest fetch, whatever becomes of that. While the registration is
// frozen nothing is fetched, nor remembered. A device that rests, connected or not, fetches nothing
// without a reason from outside, but for a fetch that has failed: that is repeated, after pauses
// from a minute to an hour.
class RegistrationFetch {
 public:
  RegistrationFetch(State& state, ApiRequests& api, ActiveRegistration& active,
                    KeyRotation& rotation, bus::Inbox& inbox);

  void flush();  // fetches now
  // Ends the long pauses of attempts that keep failing: somebody has asked for the connection, and
  // may have seen to it that the device API can be reached.
  void hasten() { times_.hasten_check(); }

  // The event that the run loop waits for: a fetch that is due.
  auto next() {
    return async::on(async::Sleep(times_.next()), [this] { flush(); });
  }

 private:
  using Request = api_endpoints::GetRegistrationConfigRequest;

  void on_force_fetch(registration::ForceFetchRegistration);
  void on_pull_new_config(registration::PullNewRegistrationConfig);
  void on_alternate_network_changed(const managed_networks::AlternateNetworkChanged& update);
  void on_connection_in_progress(daemon_status::ConnectionInProgress);
  void on_virtual_network_refused(const registration::VirtualNetworkRefused& command);
  void on_network_changed(const network_info::NetworkInfoChanged& update);
  void on_status_changed(const daemon_status::StatusChanged& update);
  Served on_refresh_registration(ConfigRequest<request::RefreshRegistration>);

  void fetch(const registration::Registration& registration);
  void answer_clients(const IpcResponse& response);
  // The device's keys when the request was made.
  struct KeysWhenAsked {
    registration::TunnelClientPublicKey in_force;
    std::vector<registration::TunnelClientPublicKey> in_doubt;
  };
  Task<IpcResponse> on_fetched(Answered<Request> answered, std::uint64_t number,
                               KeysWhenAsked keys);
  Task<IpcStatus> apply_fetched(api_endpoints::VaylRegistrationResponse response,
                                KeysWhenAsked keys);

  State& state_;
  ApiRequests& api_;
  ActiveRegistration& active_;
  KeyRotation& rotation_;
  FetchTimes times_;
  std::uint64_t fetches_ = 0;       // the number of the latest
  std::uint64_t lost_answers_ = 0;  // of rotations, that a fetch has looked into
  // Clients that have asked for a fetch. A new fetch replaces the one that is running, so the
  // latest answers all of them.
  std::vector<Responder> waiting_;
};

}  // namespace actor_configuration
