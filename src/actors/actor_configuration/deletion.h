#pragma once

#include "actor_configuration/active_registration.h"

namespace actor_configuration {

class Enrolment;
class SettingsSync;

// Ends registrations because a user asks for it, also one that an enrolment under way would bring.
// They are gone from this Mac at once, whether or not the service can be told.
class Deletion {
 public:
  Deletion(State& state, ActiveRegistration& active, Enrolment& enrolment, SettingsSync& sync,
           Posture& posture, bus::Inbox& inbox);

 private:
  using Secrets = registration::RegistrationSecrets;

  Served on_delete(ConfigRequest<request::DeleteRegistration> message);
  Served on_delete_all(ConfigRequest<request::DeleteAllRegistrations> message);
  Served on_retire(ConfigRequest<request::RetireDevice> message);
  Served on_reset_settings(ConfigRequest<request::ResetSettings> message);

  // Deletes all registrations from this Mac. The service and their hardware keys follow later; the
  // status is what the client gets when the service does not answer.
  Task<StateRequestOutcome> delete_everything(IpcStatus::Code if_service_is_silent);
  // The results are the registrations that the service still has to delete.
  Task<std::vector<Secrets>> delete_active();
  Task<std::vector<Secrets>> delete_cached() const;
  Task<std::optional<Secrets>> drop_active();  // from the state and the store

  State& state_;
  ActiveRegistration& active_;
  Enrolment& enrolment_;
  SettingsSync& sync_;
  Posture& posture_;
};

}  // namespace actor_configuration
