#pragma once

#include "actor_configuration/active_registration.h"
#include "api_endpoints/registration_upkeep.h"

namespace actor_configuration {

class SettingsSync;

// Brings the stored registration of another user into force. This system does not tell who sits at
// it, so nothing begins such a switch here.
class UserSwitch {
 public:
  using Request = api_endpoints::GetRegConfigForUserSwitchRequest;
  using StaleConfig = std::optional<registration::RegistrationConfig>;

  UserSwitch(State& state, ApiRequests& api, ActiveRegistration& active, SettingsSync& sync)
      : state_(state), api_(api), active_(active), sync_(sync) {}

  // `stale` is what was stored of that registration, for when the device API gives nothing better.
  void begin(Request request, StaleConfig stale);

 private:
  Task<IpcResponse> on_fetched(Answered<Request> answered, StaleConfig stale);
  Task<> fall_back(Request request, StaleConfig stale);

  State& state_;
  ApiRequests& api_;
  ActiveRegistration& active_;
  SettingsSync& sync_;
};

}  // namespace actor_configuration
