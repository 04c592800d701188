/*
 * Keeps the registration state that other actors watch, and answers the questions that commands
 * ask before they act on it. The ensure functions return an empty outcome to go on, or the
 * IpcStatus with which to refuse. Changes to the registration either go through send(), which
 * tells the watchers, or through set_silently(), which does not. The flags about loading are set
 * by StartupLoad and are copied into the state when it is sent.
 */
#include "actor_configuration/state.h"

#include "bus/send.h"
#include "error/try.h"
#include "events/log.h"
#include "managed_policy/policy_file.h"
#include "settings/global_configuration.h"
#include "tpm/messages.h"
#include "vayl_ipc/broadcast.h"
#include "vayl_ipc/unregistered.h"
#include "vayl_storage/accounts.h"

namespace actor_configuration {

using registration::RegistrationState;

namespace {

// On a thread of the blocking pool.
void remove_key(identifiers::RegistrationId registration, device_keys::KeyId key) {
  // Does not wait for room in the queue. If it is full the command is dropped, and the key stays
  // where it is.
  if (bus::try_send(tpm::RemoveKey{registration, std::move(key)}) == async::TrySend::full)
    LOG_WARN("Failed to send command to TPM storage actor").with("registration_id", registration);
}

}  // namespace

// Missing with DaemonStartup holds until StartupLoad has read the storage.
State::State(settings_manager::VaylSettingsManager started)
    : manager(std::move(started)),
      registration(registration::Missing{registration::DaemonStartup{}}),
      storage(remove_key) {}

// Never gives PreLogin: load() recognises that case itself by the name of the configuration.
vayl_storage::RegistrationKind State::registration_kind() const {
  using enum vayl_storage::RegistrationKind;
  return settings()->multi_user_registration ? MultiUser : System;
}

// Can also hold while the config is lost, since apply_stored_policy() then forbids leaving for a
// registration of an organisation.
bool State::is_guild_locked() const { return settings()->allowed_to_leave == false; }

Outcome<> State::ensure_unlocked(bool enforce_guild_lock) const {
  if (enforce_guild_lock && is_guild_locked()) return std::unexpected(IpcStatus::NotAuthorized);
  return {};
}

Outcome<> State::ensure_not_frozen() const {
  if (!is_frozen) return {};
  LOG_DEBUG("Rejecting IPC request: registration updates are frozen");
  return std::unexpected(IpcStatus::PackageUpdateInProgress);
}

// The flag dates from the last read, and the pauses between reads grow, so this asks the keychain
// again. It refuses only if the item is still silent and nothing can be stored either.
Task<Outcome<>> State::ensure_keychain_works() const {
  const auto account = vayl_storage::user_for_kind(registration_kind());
  if (!keychain_is_silent || !account) co_return Outcome<>();
  auto found = co_await storage.get_reg_secrets_for_user(*account);
  if (!found && found.error().is_silence() && !co_await storage.can_store())
    co_return std::unexpected(IpcStatus::StorageError);
  co_return Outcome<>();
}

// For example, two minutes into the loading this refuses. After five minutes lose_patience() has
// set is_overdue, and only a guild lock still refuses.
Outcome<> State::ensure_none_is_awaited() const {
  if (is_loading() && (!is_overdue || is_guild_locked()))
    return std::unexpected(IpcStatus::StorageError);
  return {};
}

// For work that is skipped during a freeze, where ensure_not_frozen() is for requests that need an
// error as their answer.
bool State::is_frozen_for(std::string_view command) const {
  if (is_frozen)
    LOG_DEBUG("Skipping command as registration freeze is active.").with("command", command);
  return is_frozen;
}

// Null if the state has no registration. The shared pointer keeps the registration alive when the
// state changes afterwards.
SharedRegistration State::any_registration() const {
  return registration.read([](const auto& state) { return state.get_registration(); });
}

bool State::is_active(const identifiers::RegistrationId& id) const {
  auto active = any_registration();
  return active && active->secrets.registration_id == id;
}

Outcome<SharedRegistration> State::ensure_registration() const {
  if (auto active = any_registration()) return active;
  return std::unexpected(vayl_ipc::why_unregistered(registration.value()));
}

// NewInProgress is refused as well, so a second enrolment cannot begin beside a running one.
Outcome<> State::ensure_no_registration() const {
  if (is<registration::Missing>()) return {};
  return std::unexpected(IpcStatus::RegistrationExists);
}

Outcome<api_session::GuildSessionContext> State::get_session_details_for_gf() const {
  auto active = TRY(ensure_registration());
  auto session = api_session::GuildSessionContext::try_from(api_session::session_of(*active));
  if (!session) return std::unexpected(IpcStatus::InvalidAccountType);
  return *std::move(session);
}

// The settings have no name while the policy file cannot be read. As long as the file exists, the
// name that the registration was made under stands in for it.
std::optional<settings::Config> State::config_name() const {
  const auto name = settings()->config_name;
  const auto active = any_registration();
  if (name || !active || !managed_policy::mdm_file_exists()) return name;
  return active->config.config_name();
}

// The watchers get a copy of both flags, so a later change reaches them only with another send;
// publish_loading() sees to that. An is_overdue left from a loading that has ended is not passed
// on.
void State::send_missing(registration::RegistrationMissingReason reason) {
  registration.send(
      registration::Missing{std::move(reason), is_loading(), is_loading() && is_overdue});
}

void State::send_new_in_progress() {
  registration.send(registration::NewInProgress{is_loading(), is_loading() && is_overdue});
}

void State::set_silently(RegistrationState state) {
  registration.modify([&](RegistrationState& current) {
    std::swap(current, state);
    // False means that the watchers are not told. The old state is now in the parameter, and is
    // destroyed after modify() has returned.
    return false;
  });
}

// Registrations are equal whatever their spare keys, which change nothing for a running connection.
// The next one needs them: it may begin while the device API is out of reach.
void State::update_registration(SharedRegistration copy) {
  // There must be a registration already, since old is dereferenced without a check.
  const auto old = any_registration();
  // Spare keys are compared by public key and in order, so the same keys in another order count as
  // a change.
  const bool is_the_same =
      *old == *copy && std::ranges::equal(old->secrets.spare_keys, copy->secrets.spare_keys, {},
                                          &registration::TunnelClientKeys::public_key,
                                          &registration::TunnelClientKeys::public_key);
  RegistrationState updated = registration::Registered{copy};
  // A running refresh stays marked as running; end_refresh() ends it.
  if (is<registration::RefreshInProgress>()) updated = registration::RefreshInProgress{copy};
  if (is_the_same) {
    set_silently(std::move(updated));
  } else {
    registration.send(std::move(updated));
  }
}

// Outside a refresh the copy is stored without telling the watchers, whatever has changed in it.
void State::end_refresh(SharedRegistration copy) {
  registration::Registered registered{std::move(copy)};
  if (is<registration::RefreshInProgress>()) {
    registration.send(std::move(registered));
  } else {
    set_silently(std::move(registered));
  }
}

Outcome<> outcome_of(settings_manager::Answer answer) {
  using enum settings_manager::MutateResult;
  if (!answer) return std::unexpected(IpcStatus::CriticalError);
  if (*answer == NotFound) return std::unexpected(IpcStatus::NotFound);
  if (*answer == AlreadyExists) return std::unexpected(IpcStatus::AlreadyExists);
  return {};
}

// Unlike outcome_of(), this lets NotFound and AlreadyExists pass. It throws only if there is no
// answer at all.
void require(const settings_manager::Answer& answer, const char* failure) {
  if (!answer) throw std::logic_error(failure);
}

Task<bool> send_transient_update(vayl_ipc::TransientUpdate update) {
  return bus::send(vayl_ipc::BroadcastTransientUpdate{std::move(update)});
}

}  // namespace actor_configuration
