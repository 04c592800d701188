/*
 * Declares handlers that the constructor ties to an inbox and that answer from the shared state or
 * through the API.
 */
#pragma once

#include "actor_configuration/api_requests.h"
#include "registration/registration_info.h"

namespace actor_configuration {

class VirtualNetworks;

// Answers the clients' questions about the registration and its account.
class AccountQueries {
 public:
  AccountQueries(State& state, ApiRequests& api, const VirtualNetworks& virtual_networks,
                 bus::Inbox& inbox);

 private:
  std::optional<registration::RegistrationInfo> registration_info() const;
  IpcResponse on_get_registration_info(ConfigRequest<request::GetRegistrationInfo>) const;
  IpcResponse on_get_account(ConfigRequest<request::GetAccount>) const;
  Served on_get_devices(ConfigRequest<request::GetDevices>);

  // All three are references, so their objects have to outlive this one. The virtual networks are
  // only read.
  State& state_;
  ApiRequests& api_;
  const VirtualNetworks& virtual_networks_;
};

}  // namespace actor_configuration
