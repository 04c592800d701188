#pragma once

#include "actor_configuration/active_registration.h"

namespace actor_configuration {

class Enrolment;

// Keeps the registration fitting the settings. One of another organisation, environment or way of
// signing in is given up, and replaced if there is a service token; one of another tunnel protocol
// gets new keys.
class SettingsSync {
 public:
  SettingsSync(State& state, ActiveRegistration& active, Enrolment& enrolment,
               KeyRotation& rotation)
      : state_(state), active_(active), enrolment_(enrolment), rotation_(rotation) {}

  // Does nothing while the registration is frozen.
  Task<> sync_registration_state();

 private:
  Task<> register_anew(settings::SharedConfiguration settings);
  // False if its secrets should be kept for later and cannot be: the registration stays in force,
  // since another one would overwrite them. The next change of the settings tries again.
  Task<bool> give_up(SharedRegistration old, registration::RegistrationInvalidatedReason reason);
  bool may_return(const registration::Registration& old) const;
  void follow_tunnel_protocol(const settings::GlobalConfiguration& settings);

  State& state_;
  ActiveRegistration& active_;
  Enrolment& enrolment_;
  KeyRotation& rotation_;
  std::shared_ptr<const settings::GlobalConfiguration> before_;  // of the last call; null at first
};

}  // namespace actor_configuration
