#pragma once

#include "actor_configuration/active_registration.h"
#include "api_endpoints/registration_upkeep.h"

namespace actor_configuration {

// Switches between the configurations that the managed policy offers. Each organisation keeps its
// registration, which is parked while another is in force.
//
//   the new configuration is of                then
//   the same organisation                      the registration only takes its name
//   one without a parked registration          the old one is parked; SettingsSync does the rest
//   one with a parked registration             that is fetched first, and then they are swapped
//
// A switch that fails leaves the old registration in force. So does one that still waits for its
// answer when another configuration is chosen: the latest choice counts.
class ManagedConfigurations {
 public:
  ManagedConfigurations(State& state, ApiRequests& api, ActiveRegistration& active,
                        DeviceDeletions& device_deletions, bus::Inbox& inbox);

  // Deletes the registrations of organisations that the policy no longer names, if they are parked
  // or belong to another account. Does nothing while the registration is frozen, or the policy file
  // cannot be read.
  Task<> handle_mdm_configs_changed();

 private:
  using Request = api_endpoints::GetConfigToSwitchRegistrationRequest;

  Served on_set_configuration(ConfigRequest<request::SetMDMConfiguration> message);
  Task<std::optional<settings_manager::MdmConfig>> find(settings::Config name) const;
  Served switch_to(settings::Config name, settings::Organization organization);
  Task<> audit(settings::Config name, settings::Organization organization) const;

  Task<IpcResponse> on_fetched(Answered<Request> answered, registration::RegistrationSecrets parked,
                               std::uint64_t number);
  Task<IpcStatus> switch_registration(registration::RegistrationConfig config,
                                      api_endpoints::VaylRegistrationResponseSecrets fetched);
  Task<std::optional<registration::Registration>> recreate_registration(
      settings::Organization organization, registration::RegistrationConfig config) const;
  Task<> delete_all_but(settings_manager::MdmConfigs offered) const;  // parked registrations
  Task<bool> park_active() const;  // false when that failed and its secrets would be lost

  State& state_;
  ApiRequests& api_;
  ActiveRegistration& active_;
  DeviceDeletions& device_deletions_;
  std::uint64_t switches_ = 0;  // the number of the latest
};

}  // namespace actor_configuration
