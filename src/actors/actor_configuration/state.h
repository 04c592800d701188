#pragma once

#include "api_session/session_context.h"
#include "async/watch.h"
#include "registration/registration_state.h"
#include "settings_manager/settings_manager.h"
#include "vayl_ipc/messages.h"
#include "vayl_storage/registration_storage.h"

namespace actor_configuration {

namespace request = vayl_ipc::request;
using async::Task;
using vayl_ipc::ConfigRequest;
using vayl_ipc::IpcResponse;
using vayl_ipc::IpcStatus;
using vayl_ipc::Outcome;
using SharedRegistration = std::shared_ptr<const registration::Registration>;

// The state that the parts of the configuration actor share, with the questions that they all ask
// of it. Only the actor's task uses it.
struct State {
  explicit State(settings_manager::VaylSettingsManager manager);

  settings::SharedConfiguration settings() const { return manager.configuration().value(); }
  // The keychain account that holds the registration for these settings once a user has logged in.
  vayl_storage::RegistrationKind registration_kind() const;

  // Whether the organisation forbids its users to leave it.
  bool is_guild_locked() const;
  // NotAuthorized when the organisation forbids it and the requester has no right to override that.
  Outcome<> ensure_unlocked(bool enforce_guild_lock) const;
  // Every request that changes the registration checks this first.
  Outcome<> ensure_not_frozen() const;
  // Refuses what needs the keychain while that does not work: an enrolment that cannot be stored
  // would only be one more device at the service. A keychain that stores new items counts as
  // working even if it cannot read the old one, which may stay unreadable for ever.
  Task<Outcome<>> ensure_keychain_works() const;
  // Refuses a new beginning while the stored registration is loading. When that is overdue, it is
  // refused only where the organisation forbids its users to leave.
  Outcome<> ensure_none_is_awaited() const;
  // The same as ensure_not_frozen() for a command, which is to be dropped then. Logs that.
  bool is_frozen_for(std::string_view command) const;

  template <class Phase>
  bool is() const {
    return std::holds_alternative<Phase>(registration.value());
  }
  SharedRegistration any_registration() const;  // or null
  bool is_active(const identifiers::RegistrationId& id) const;
  Outcome<SharedRegistration> ensure_registration() const;
  Outcome<> ensure_no_registration() const;  // nor one under way
  Outcome<api_session::GuildSessionContext> get_session_details_for_gf() const;
  // The managed configuration that a new copy of the active registration belongs to. The settings
  // name none while the policy file has a typo; then it is the one from before.
  std::optional<settings::Config> config_name() const;

  // Whether a registration is stored that cannot be used yet (registration_state.h). The device
  // does not enrol unattended then: that would overwrite the stored one.
  bool is_loading() const { return awaits_stored() && !is_unreadable; }
  // Whether a stored registration may still be read or completed, also if the device goes on
  // without it meanwhile. The preferences have to fit it until then.
  bool awaits_stored() const { return (keychain_is_silent && !is_unread_deleted) || awaits_config; }
  void send_missing(registration::RegistrationMissingReason reason);
  void send_new_in_progress();

  // Replaces the state without publishing it; the next change publishes both.
  void set_silently(registration::RegistrationState state);
  // Puts a newer copy in the place of the active registration. Publishes it only if it differs in
  // what actors use.
  void update_registration(SharedRegistration copy);
  // The registration in force is this copy of it. Published only if it was being refreshed: copies
  // differ in nothing that others act upon.
  void end_refresh(SharedRegistration copy);

  settings_manager::VaylSettingsManager manager;
  // Every value sent on this channel is published as RegistrationChanged.
  async::WatchSender<registration::RegistrationState> registration;
  vayl_storage::RegistrationStorage storage;
  // The secrets of a registration that was stored without its config, while that has still to be
  // fetched; otherwise null.
  std::shared_ptr<const vayl_storage::SecretsWithoutConfig> awaits_config;
  bool keychain_is_silent = false;  // since the start, so nobody knows what it holds
  bool is_unread_deleted = false;   // somebody has had that deleted, which is done when it answers
  bool is_unreadable = false;       // the keychain works, but has not given that for minutes
  bool is_overdue = false;          // what is loading, if anything is
  std::optional<std::string> alternate_network;  // the managed network that the device is in
  bool is_frozen = false;                        // an update of this software is being installed
  bool is_being_removed = false;                 // this software, from the Mac
};

// Translates an answer of the settings manager into the outcome that the client is told.
Outcome<> outcome_of(settings_manager::Answer answer);
// For a change that cannot be done without: the daemon ends when the settings' task has.
void require(const settings_manager::Answer& answer,
             const char* failure = "Settings manager should be running");

Task<bool> send_transient_update(vayl_ipc::TransientUpdate update);

}  // namespace actor_configuration
