/*
 * Keeps the active registration in step in memory, in storage and in the settings, from its
 * activation to its end. New and parked ones come in through the activate methods; for an answer
 * of the service, updated_by builds the registration, take_answer checks it and replace puts it in
 * place. Writes go through store, which plans another attempt in next_store_ if one falls short,
 * and store_again carries it out. An invalidation passes from on_invalidated through
 * handle_invalidated to force_new_registration, which announces the loss and resets the settings.
 */
#include "actor_configuration/active_registration.h"

#include "actor_configuration/key_rotation.h"
#include "actor_configuration/parking.h"
#include "actor_configuration/posture.h"
#include "actor_configuration/virtual_networks.h"
#include "async/blocking.h"
#include "cert_manager/identity.h"
#include "error/try.h"
#include "events/log.h"
#include "events/span.h"
#include "settings/field_name.h"
#include "settings/global_configuration.h"
#include "settings_manager/mutators.h"
#include "vayl_storage/accounts.h"

namespace actor_configuration {

using registration::Registered;
using registration::RegistrationConfig;
using registration::RegistrationInvalidatedReason;
using registration::RegistrationSecrets;

namespace {

// Storage that keeps failing is tried less and less often, but at least about every five minutes.
constexpr backoff::Exponential between_stores{
    .min_delay = std::chrono::seconds(5), .max_delay = std::chrono::minutes(5), .jitter = true};

// Compares the fields that operator== ignores and other actors follow. The tunnel does not depend
// on them.
bool tasks_care_about_new_registration(const RegistrationConfig& old,
                                       const RegistrationConfig& updated) {
  return old.dex_tests != updated.dex_tests || old.install_root_ca != updated.install_root_ca ||
         old.virtual_networks != updated.virtual_networks;
}

// The configuration holds the key that the service knows, the secrets the one that is used here.
// When they differ, take_answer turns to the spare keys and then to a repair by the rotation.
bool service_has_our_key(const registration::Registration& registration) {
  return registration.config.own_public_key == registration.secrets.public_key;
}

}  // namespace

// `rotation` is not constructed yet, so this only keeps the reference.
ActiveRegistration::ActiveRegistration(State& state, DeviceDeletions& device_deletions,
                                       KeyRotation& rotation, Posture& posture,
                                       VirtualNetworks& virtual_networks, bus::Inbox& inbox)
    : state_(state),
      device_deletions_(device_deletions),
      rotation_(rotation),
      posture_(posture),
      virtual_networks_(virtual_networks),
      store_pauses_(between_stores) {
  inbox.handle(this, &ActiveRegistration::on_invalidated);
}

// ---- Coming ----

Task<IpcStatus> ActiveRegistration::activate_parked(Registration registration) {
  // The state has not been touched when this fails, so whatever was active stays so.
  if (!co_await store(registration)) co_return IpcStatus::StorageError;
  auto active = std::make_shared<const Registration>(std::move(registration));
  // The parked copy goes only after the registration has been stored as the active one. In the
  // other order, a crash between the two would lose it.
  co_await clear_slot(state_.storage, active);
  state_.registration.send(Registered{active});

  const auto& manager = state_.manager;
  co_await manager.update_local_policy(active->config.config_name());
  // The registration is already announced, so a failure in the settings from here on is ignored
  // and does not undo it.
  std::ignore = co_await manager.reset_final_overrides();
  if (active->config.organization()) std::ignore = co_await manager.clear_consumer_overrides();
  // Keeps the organisation's name, as an enrolment does: the policy file may be away for a while.
  std::ignore = co_await manager.update_user_prefs_with(
      settings_manager::start_anew(active->config.organization()));
  std::ignore = co_await manager.update_api(active->config.policy);

  // The running schedule belongs to what was active before, so it ends before the rules are
  // fetched for this registration.
  posture_.stop();
  posture_.fetch_rules();
  co_await virtual_networks_.registration_updated();
  co_return IpcStatus::Success;
}

Task<IpcStatus> ActiveRegistration::activate_new(Registration registration) {
  auto made = std::make_shared<const Registration>(std::move(registration));
  auto organization = made->config.organization();
  // Settings first: after a crash they might otherwise not fit the stored registration.
  if (organization) {
    require(co_await state_.manager.update_user_prefs_with(
        settings_manager::set_organization(*organization)));
  }
  // Asked before the registration is stored, which takes its organisation off the list.
  bool has_predecessor = co_await is_slot_taken(state_.storage, made);
  const auto overwritten = co_await note_unread(made);
  // Gets a copy, because `made` is still needed to clean up after either outcome.
  auto status = co_await replace(*made);
  // The noted registration is deleted from the service only once its successor is in place. On
  // failure the note is withdrawn, as the deletion was meant for a registration that has been
  // replaced.
  if (overwritten && status == IpcStatus::Success) co_await device_deletions_.request(*overwritten);
  if (status != IpcStatus::Success) {
    if (overwritten) co_await state_.storage.remove_deletion(overwritten->registration_id);
    co_await device_deletions_.request(made->secrets);  // nobody could ever use or delete it
  } else if (has_predecessor) {
    // The parked predecessor in the same organisation goes only after a success, so a failed
    // enrolment leaves it alone.
    co_await device_deletions_.request_stored(*organization,
                                              vayl_storage::user_for_registration(*made),
                                              vayl_storage::RegistrationCacheType::Cached);
  }
  co_return status;
}

// The keychain was silent when the daemon started, so nobody knows yet what the next registration
// overwrites. That is noted as one to delete before it is gone.
Task<std::optional<RegistrationSecrets>> ActiveRegistration::note_unread(
    SharedRegistration successor) const {
  // Otherwise the state knows the old registration, and `replace` asks for its deletion.
  if (!state_.keychain_is_silent) co_return std::nullopt;
  auto found = co_await state_.storage.get_reg_secrets_for_user(
      vayl_storage::user_for_registration(*successor));
  if (!found) co_return std::nullopt;
  co_await state_.storage.add_deletion(*found);
  co_return *std::move(found);
}

// Puts a registration in the place of the active one, if there is one. The same id means a newer
// copy of the same registration; with another id, the old device is to be deleted. The new one is
// written before the state takes it over.
Task<IpcStatus> ActiveRegistration::replace(Registration registration) {
  LOG_DEBUG("Replacing registration")
      .with("current_registration_state", state_.registration.value());
  auto old = state_.any_registration();
  if (old) keep_stored_virtual_networks(*old, registration);
  auto updated = std::make_shared<const Registration>(std::move(registration));

  const bool has_same_secrets = old && old->secrets == updated->secrets;
  // The same secrets with another key in the configuration would leave us with a key that the
  // service does not accept as ours.
  if (has_same_secrets && !service_has_our_key(*updated)) co_return IpcStatus::RegistrationMismatch;
  const bool is_copy = old && old->secrets.registration_id == updated->secrets.registration_id;
  if (old && !is_copy) {
    LOG_DEBUG("Deleting previous registration since IDs don't match");
    // Asked for before the write below puts other secrets in the place of these.
    co_await device_deletions_.request(old->secrets);
  }
  // For a copy a failed write is bearable: it goes on in memory, and store has planned another
  // attempt. A registration with a new id must not become active unless it has been written.
  if (!co_await store(*updated) && !is_copy) co_return IpcStatus::StorageError;
  require(co_await state_.manager.update_api(updated->config.policy));

  bool is_the_same = old && *old == *updated;
  if (is_the_same) {
    LOG_DEBUG("Registration refresh time updated").with("new_registration", *updated);
  } else {
    posture_.stop();
    LOG_DEBUG("Registration updated. Invalidating posture scheduler")
        .with("new_registration", *updated);
  }
  // There are three cases. If only the refresh time differs, the state changes without waking
  // anyone. If only a field such as dex_tests differs too, watchers are told but the posture
  // schedule goes on. Any difference that operator== sees stops the schedule as well and is
  // announced.
  if (is_the_same && !tasks_care_about_new_registration(old->config, updated->config)) {
    state_.set_silently(Registered{updated});
  } else {
    state_.registration.send(Registered{updated});
  }
  posture_.fetch_rules();
  co_await virtual_networks_.registration_updated();
  // has_same_secrets implies that `old` is set. A change of account type that left the keys as
  // they were starts a rotation.
  if (has_same_secrets &&
      old->config.account.account_type() != updated->config.account.account_type())
    co_await rotation_.spawn(*updated, updated->config.tunnel_key_data);
  co_return IpcStatus::Success;
}

std::expected<registration::Registration, api_endpoints::RegistrationConversionError>
ActiveRegistration::updated_by(api_endpoints::VaylRegistrationResponse response) const {
  // There must be an active registration, as it is dereferenced. Its secrets only take over the
  // override codes, while the configuration is replaced as a whole.
  Registration updated = *state_.any_registration();
  // Reads the response before the next statement moves it away.
  api_endpoints::VaylRegistrationResponseSecrets::from_response(response).apply_override_codes(
      updated.secrets);
  updated.config = TRY(std::move(response).into_registration_config(state_.config_name()));
  return updated;
}

Task<IpcStatus> ActiveRegistration::take_answer(Registration registration) {
  const auto& id = registration.secrets.registration_id;
  // An answer that names another registration would make the next start erase both halves.
  if (!state_.is_active(id) || registration.config.registration_id != id) {
    LOG_WARN("Registration mismatch. Skipping registration replacement")
        .with("current_registration", state_.registration.value())
        .with("new_registration_id", registration.config.registration_id);
    co_return IpcStatus::RegistrationMismatch;
  }
  // The service may name a key that we hold but do not use. With A in use and B spare, an answer
  // naming B switches to B. One naming C matches neither, so the check below fails and the
  // rotation is asked to repair it.
  if (!service_has_our_key(registration))
    registration.secrets.use_spare_keys(registration.config.own_public_key);
  if (!service_has_our_key(registration)) {
    LOG_ERROR("Registration public key mismatch. Rotating keys to fix disparity")
        .with("remote_key", registration.config.own_public_key)
        .with("local_key", registration.secrets.public_key);
    rotation_.repair();
    co_return IpcStatus::RegistrationMismatch;
  }
  // The rotation hears of the confirmed keys before `replace`, which may itself start a new
  // rotation.
  rotation_.on_keys_confirmed(registration.config.tunnel_key_data);
  co_return co_await replace(std::move(registration));
}

Task<> ActiveRegistration::restore(SharedRegistration registration) {
  // The slot keeps its copy unless the write has succeeded.
  if (co_await store(*registration)) co_await clear_slot(state_.storage, registration);
}

Task<> ActiveRegistration::update_config_name(settings::Config name) {
  auto active = state_.any_registration();
  // An unchanged name causes no write.
  if (!active || active->config.config_name() == name) co_return;
  auto renamed = *active;
  renamed.config.stored_config_name = std::move(name);
  co_await update(std::move(renamed));
}

// Memory comes first: if the write fails, the change is in force all the same, the caller gets
// false and store_again tries later.
Task<bool> ActiveRegistration::update(Registration changed) {
  state_.update_registration(std::make_shared<const Registration>(changed));
  co_return co_await store(std::move(changed));
}

// Returns false only for an error. A write that yields false counts as stored for the caller, but
// has another attempt planned just as an error does.
Task<bool> ActiveRegistration::store(Registration registration) {
  auto written = co_await state_.storage.write_active(std::move(registration));
  if (!written) LOG_ERROR("Failed to log registration to disk").with("error", written.error());
  if (written && *written) {
    // Nothing is pending after a full success, and the next failure starts again with the shortest
    // pause.
    next_store_ = async::never;
    store_pauses_ = backoff::Delays(between_stores);
  } else {
    next_store_ = async::after(store_pauses_.next().value());
  }
  co_return written.has_value();
}

Task<> ActiveRegistration::store_again() {
  // Cleared first, so that the timer does not fire again when there is no registration left. If
  // there is one, store sets it anew.
  next_store_ = async::never;
  if (auto active = state_.any_registration()) co_await store(*active);
}

// ---- Going ----

Task<> ActiveRegistration::force_new_registration(RegistrationInvalidatedReason reason) {
  // The loss is announced first, so that watchers learn of it before the settings are reset.
  state_.send_missing(registration::Invalidated{reason});
  // Comes before the resets, as it reads the operation mode from the settings.
  co_await delete_mtls_identities();
  require(co_await state_.manager.reset_final_overrides());
  require(co_await state_.manager.update_api(std::nullopt));
  posture_.stop();
  // Whoever changes the environment signs in to the same organisation there.
  if (reason != RegistrationInvalidatedReason::ComplianceEnvironmentMismatch)
    co_await leave_organization();
}

Task<> ActiveRegistration::leave_organization() const {
  auto sources = state_.manager.sources().value();
  auto organization = sources.find(settings::FieldName::Organization);
  // Only a name that the user has set is dropped; one from another source stays.
  if (organization == sources.end() || organization->second != settings::SettingsSource::UserSet)
    co_return;
  LOG_INFO("Leaving the organization, as there is no registration with it")
      .with("organization", state_.settings()->organization);
  require(co_await state_.manager.update_user_prefs_with(settings_manager::keep_only_switch()));
}

Task<> ActiveRegistration::on_invalidated(registration::DetectedInvalidatedRegistration command) {
  if (state_.is_frozen_for("DetectedInvalidatedRegistration")) co_return;
  auto active = state_.any_registration();
  // The refusal of an older token says nothing about the present one. If the command carries A and
  // the secrets hold B by now, the registration is kept and handed back as due for a refresh. A
  // command without a token counts as a refusal of the registration itself.
  if (state_.is_active(command.registration_id) && command.api_token &&
      command.api_token != active->secrets.api_token) {
    LOG_INFO("Ignoring the refusal of a token that has been replaced")
        .with("reg_id", command.registration_id);
    state_.end_refresh(due_for_refresh(*active));
  } else if (state_.is_active(command.registration_id)) {
    co_await handle_invalidated(active->secrets, active->config.config_name(), command.reason);
  } else {
    LOG_DEBUG("Ignoring invalidation for inactive registration")
        .with("reg_id", command.registration_id)
        .with("active_reg_id",
              active ? std::optional(active->secrets.registration_id) : std::nullopt);
  }
}

// Secrets and configuration are taken by value, because the registration they come from is given
// up on the way. What is stored goes before the loss is announced, so a restart in between does
// not bring the refused registration back from storage.
Task<> ActiveRegistration::handle_invalidated(RegistrationSecrets secrets,
                                              std::optional<settings::Config> config,
                                              RegistrationInvalidatedReason reason) {
  SPAN_DEBUG(span, "handle_invalidated_registration").with("id", secrets.registration_id);
  LOG_DEBUG("Deleting '{}' registration", reason);
  state_.storage.issue_tpm_deletion_from_secrets(secrets);
  co_await state_.storage.delete_by_id(secrets.registration_id);
  co_await VirtualNetworks::forget(secrets.registration_id);
  co_await force_new_registration(reason);
  if (config) co_await state_.manager.update_local_policy(std::move(config));
}

Task<> ActiveRegistration::delete_mtls_identities() const {
  if (state_.settings()->operation_mode != settings::OperationMode::PostureOnly) co_return;
  // Runs apart from the event loop, as work on the certificate store can block. A failure is only
  // logged, so the registration still comes to its end.
  auto deleted = co_await async::blocking(
      [] { return cert_manager::delete_certs_from_store(cert_manager::identity_unit); });
  if (deleted) {
    LOG_INFO("Deleted Posture Only identities");
  } else {
    LOG_WARN("Could not delete Posture Only identities").with("error", deleted.error());
  }
}

// Empty when the registration's key is not held in hardware.
std::optional<device_keys::KeyId> hardware_key_of(const RegistrationSecrets& secrets) {
  const auto* hardware = std::get_if<registration::Hardware>(&secrets.registration_persistence);
  return hardware ? std::optional(hardware->key_id) : std::nullopt;
}

// Tells whether a rotation has overtaken an answer. If key A was in use when asking and the
// secrets hold B by now, an answer that still names A is outdated. One that names B is not, nor is
// any answer while A is still in use.
bool is_outdated(const registration::Registration& updated,
                 const registration::TunnelClientPublicKey& key_when_asked) {
  return updated.config.own_public_key == key_when_asked &&
         updated.secrets.public_key != key_when_asked;
}

// Works on its own copy, whose validity ends at the present moment, so the shared registration
// that it was made from stays as it was.
SharedRegistration due_for_refresh(registration::Registration registration) {
  registration.config.valid_until = async::wall_now();
  return std::make_shared<const registration::Registration>(std::move(registration));
}

}  // namespace actor_configuration
