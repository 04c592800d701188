#pragma once

#include <memory>

#include "async/watch.h"
#include "registration/registration_state.h"
#include "settings_manager/settings_manager.h"
#include "vayl_ipc/response.h"

namespace actor_configuration {

// What the parts of the configuration actor share, and the questions that they all ask of it. Only
// the actor's task touches it.
struct State {
  explicit State(settings_manager::VaylSettingsManager manager);

  settings::SharedConfiguration settings() const { return manager.configuration().value(); }

  // Whether the organisation forbids its users to leave it.
  bool is_guild_locked() const;
  // NotAuthorized when it does, unless the one who asks is above that.
  vayl_ipc::Outcome<> ensure_unlocked(bool enforce_guild_lock) const;
  // The first question of every request that would change the registration.
  vayl_ipc::Outcome<> ensure_not_frozen() const;

  std::shared_ptr<const registration::Registration> any_registration() const;  // or null

  settings_manager::VaylSettingsManager manager;
  // Whatever is sent here is published as RegistrationChanged.
  async::WatchSender<registration::RegistrationState> registration;
  // For which that includes what was sent before the run loop began.
  const async::WatchReceiver<registration::RegistrationState> registration_since_start =
      registration.subscribe();
  bool is_frozen = false;  // an update of this software is being installed
};

// What a client is told of a change of the settings.
vayl_ipc::Outcome<> outcome_of(settings_manager::Answer answer);

}  // namespace actor_configuration
