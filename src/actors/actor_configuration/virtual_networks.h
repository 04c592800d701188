#pragma once

#include "actor_configuration/api_requests.h"
#include "api_endpoints/account.h"
#include "registration/messages.h"

namespace actor_configuration {

// Decides into which virtual network the device connects, and tells the actors and the clients: the
// user's choice while the policy allows it, else the policy's default. Only the choice is stored.
class VirtualNetworks {
 public:
  VirtualNetworks(State& state, ApiRequests& api, bus::Inbox& inbox);

  // Empty unless the registration is an organisation's.
  const std::optional<registration::VirtualNetworkAnnouncement>& announcement() const {
    return announcement_;
  }

  // Determines the network of the stored registration, for announcement(). At the start there are
  // no actors yet that could be told.
  Task<> start();
  Task<> registration_updated();
  static Task<> forget(identifiers::RegistrationId registration);

 private:
  enum class AnnounceMode : std::uint8_t { IfChanged, Always };

  Served on_set_vnet(ConfigRequest<request::SetVirtualNetwork> message);
  Task<IpcResponse> on_accepted(Answered<api_endpoints::SetVirtualNetworksRequest> answered);
  Task<> on_needed(registration::VirtualNetworkNeeded command);

  Task<> take_over_device_api_selection() const;
  Task<std::optional<registration::VirtualNetworkAnnouncement>> evaluate() const;
  Task<> announce(AnnounceMode mode,
                  std::optional<identifiers::VirtualNetworkId> user_selection = std::nullopt);

  State& state_;
  ApiRequests& api_;
  std::optional<registration::VirtualNetworkAnnouncement> announcement_;
};

// Copies the virtual networks, or their names, from the old registration if the new one lacks them:
// not every answer of the device API repeats them.
void keep_stored_virtual_networks(const registration::Registration& old,
                                  registration::Registration& updated);

// Whether a command about virtual networks applies now. Logs why if it does not.
bool is_active_registration(const State& state, const identifiers::RegistrationId& id);

}  // namespace actor_configuration
