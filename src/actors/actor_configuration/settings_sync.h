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
  Task<> give_up(SharedRegistration old, registration::RegistrationInvalidatedReason reason);
  void follow_tunnel_protocol(const settings::GlobalConfiguration& settings);

  State& state_;
  ActiveRegistration& active_;
  Enrolment& enrolment_;
  KeyRotation& rotation_;
  std::shared_ptr<const settings::GlobalConfiguration> before_;  // of the last call; null at first
};

}  // namespace actor_configuration
