#pragma once

#include "actor_configuration/active_registration.h"

namespace actor_configuration {

class Enrolment;
class SettingsSync;

// Ends registrations because a user asks for it, also one that an enrolment under way would bring.
// The registrations are gone from this Mac at once, whether or not the service can be told. The
// client gets its answer when the service has been told, or after a few seconds.
class Deletion {
 public:
  Deletion(State& state, ActiveRegistration& active, DeviceDeletions& device_deletions,
           Enrolment& enrolment, SettingsSync& sync, Posture& posture, bus::Inbox& inbox);

 private:
  using Answers = std::vector<DeviceDeletions::Answer>;

  Served on_delete(ConfigRequest<request::DeleteRegistration> message);
  Served on_delete_all(ConfigRequest<request::DeleteAllRegistrations> message);
  Served on_retire(ConfigRequest<request::RetireDevice> message);
  Served on_reset_settings(ConfigRequest<request::ResetSettings> message);

  // Deletes all registrations from this Mac. The service and their hardware keys follow later; the
  // status is what the client gets when the service does not answer.
  Task<StateRequestOutcome> delete_everything(IpcStatus::Code if_service_is_silent);
  // The service is asked after the delay. There is no answer to wait for without a registration.
  Task<Answers> delete_active(async::Duration delay);
  Task<> delete_stored() const;  // the parked registrations, and those of other accounts
  Task<Answers> drop_active(async::Duration delay = {});  // from the state and the store

  State& state_;
  ActiveRegistration& active_;
  DeviceDeletions& device_deletions_;
  Enrolment& enrolment_;
  SettingsSync& sync_;
  Posture& posture_;
};

}  // namespace actor_configuration
