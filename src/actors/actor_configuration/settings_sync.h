#pragma once

#include "actor_configuration/active_registration.h"

namespace actor_configuration {

class Enrolment;

// Keeps the registration fitting the settings. One of another organisation, environment or way of
// signing in is given up, and replaced if there is a service token; one of another tunnel protocol
// gets new keys. While that token has to wait, the registration stays.
class SettingsSync {
 public:
  SettingsSync(State& state, ActiveRegistration& active, DeviceDeletions& device_deletions,
               Enrolment& enrolment, KeyRotation& rotation)
      : state_(state),
        active_(active),
        device_deletions_(device_deletions),
        enrolment_(enrolment),
        rotation_(rotation) {}

  // Does nothing while the registration is frozen.
  Task<> sync_registration_state();
  // Compares a new registration with the settings, which may have changed while it was made.
  Task<> on_registration_changed();

  // The event that the run loop waits for: a registration whose successor, or whose slot in the
  // keychain, had to wait may be replaced now. This does nothing during an update or an enrolment,
  // whose end repeats it.
  auto next() {
    return async::on(async::Sleep(next_try_), [this] { return try_again(); });
  }

 private:
  Task<> try_again();
  Task<> register_anew(settings::SharedConfiguration settings);
  Task<bool> awaits_policy(settings::SharedConfiguration settings);
  // False if the registration should be parked and cannot be. It stays in force then, since another
  // one would overwrite its secrets.
  Task<bool> give_up(SharedRegistration old, registration::RegistrationInvalidatedReason reason);
  bool has_left_organization() const;
  bool may_return(const registration::Registration& old) const;
  void follow_api_hosts(settings::GlobalConfiguration settings) const;
  Task<> follow_tunnel_protocol(settings::SharedConfiguration settings);

  State& state_;
  ActiveRegistration& active_;
  DeviceDeletions& device_deletions_;
  Enrolment& enrolment_;
  KeyRotation& rotation_;
  std::shared_ptr<const settings::GlobalConfiguration> before_;  // of the last call; null at first
  async::Instant next_try_ = async::never;
  bool was_enrolling_ = false;
  // When a missing managed policy file counts as gone; in the past: at once. Never while there is a
  // file without effect, which may be about to be replaced.
  async::Instant missing_policy_counts_at_{};
};

}  // namespace actor_configuration
