#include "actor_configuration/deletion.h"

#include "actor_configuration/enrolment.h"
#include "actor_configuration/posture.h"
#include "actor_configuration/settings_sync.h"
#include "actor_configuration/virtual_networks.h"
#include "api_endpoints/registration_upkeep.h"
#include "async/blocking.h"
#include "bus/send.h"
#include "daemon_status/messages.h"
#include "error/try.h"
#include "events/log.h"
#include "paths/paths.h"
#include "settings_manager/mutators.h"
#include "tpm/messages.h"
#include "vayl_db/tpm_keys.h"

namespace actor_configuration {

using namespace std::chrono_literals;
using registration::RegistrationSecrets;
using vayl_db::tpm_keys::TpmKeyRow;

namespace {

constexpr registration::Invalidated manual_deletion{
    registration::RegistrationInvalidatedReason::ManualDeletion};
constexpr auto connector_delay = 6s;
constexpr auto service_patience = 5s;
constexpr auto hardware_patience = 30s;

// Adds a registration that was just taken from the cache, if there was one. It is stored at once as
// one that the service has still to delete, since the daemon may end at any moment.
Task<> note_deletion(const vayl_storage::RegistrationStorage* storage,
                     std::optional<RegistrationSecrets> taken,
                     std::vector<RegistrationSecrets>* deleted) {
  if (!taken) co_return;
  co_await storage->add_retired(*taken);
  deleted->push_back(*std::move(taken));
}

// Returns whether the service has answered. A request that outlasts the patience goes on, but
// nobody waits for it.
Task<bool> request_deletion(vayl_storage::RegistrationStorage storage,
                            RegistrationSecrets secrets) {
  api_endpoints::DeleteRegistrationRequest request{
      api_session::SecretsOnlySessionContext::from_secrets(secrets)};
  co_return co_await end_deletion(
      storage, co_await api_client::spawn_and_wait(std::move(request), service_patience));
}

// Returns whether the service knows of all deletions.
Task<bool> tell_service(vayl_storage::RegistrationStorage storage,
                        std::vector<RegistrationSecrets> deleted, async::Duration delay) {
  co_await async::sleep(delay);
  async::TaskSet<bool> requests;
  for (const auto& secrets : deleted)
    requests.spawn("delete a registration", request_deletion(storage, secrets));
  bool is_told = true;
  while (!requests.empty()) is_told &= (co_await requests.next()).outcome.value_or(false);
  co_return is_told;
}

Task<IpcResponse> delete_at_service(vayl_storage::RegistrationStorage storage,
                                    std::vector<RegistrationSecrets> deleted,
                                    async::Duration delay) {
  std::ignore = co_await tell_service(std::move(storage), std::move(deleted), delay);
  co_return IpcStatus::Success;
}

// The keys that exist now. An unattended enrolment makes another as soon as the registration is
// gone.
Task<std::vector<device_keys::KeyId>> hardware_keys() {
  auto rows = co_await async::blocking([] -> error::Result<std::vector<TpmKeyRow>> {
    auto database = TRY(vayl_db::open(paths::vayl_db_path()));
    return vayl_db::tpm_keys::list_all(database);
  });
  // Without the list, the keys are only marked as removed, and the periodic cleanup deletes them.
  if (!rows) LOG_ERROR("Failed to list the TPM keys").with("err", rows.error());
  std::vector<device_keys::KeyId> keys;
  for (auto& row : rows.value_or(std::vector<TpmKeyRow>())) keys.push_back(std::move(row.key_id));
  co_return keys;
}

// The keys go last: the requests need them.
Task<IpcResponse> delete_at_service_with_keys(vayl_storage::RegistrationStorage storage,
                                              std::vector<RegistrationSecrets> deleted,
                                              std::vector<device_keys::KeyId> keys,
                                              IpcStatus::Code if_service_is_silent) {
  const bool is_told = co_await tell_service(std::move(storage), std::move(deleted), 0s);
  auto all_are_deleted = co_await bus::ask(tpm::DeleteTpmKeys{std::move(keys)}, hardware_patience);
  if (!all_are_deleted) {
    LOG_ERROR("Failed to delete all TPM keys").with("err", all_are_deleted.error());
  } else if (!*all_are_deleted) {
    LOG_WARN(
        "Some TPM keys could not be deleted; retained entries will be retried by periodic cleanup");
  }
  co_return is_told ? IpcStatus::Success : if_service_is_silent;
}

}  // namespace

Deletion::Deletion(State& state, ActiveRegistration& active, Enrolment& enrolment,
                   SettingsSync& sync, Posture& posture, bus::Inbox& inbox)
    : state_(state), active_(active), enrolment_(enrolment), sync_(sync), posture_(posture) {
  serve(inbox, this, &Deletion::on_delete);
  serve(inbox, this, &Deletion::on_delete_all);
  serve(inbox, this, &Deletion::on_retire);
  serve(inbox, this, &Deletion::on_reset_settings);
}

Served Deletion::on_delete(ConfigRequest<request::DeleteRegistration> message) {
  CO_TRY(state_.ensure_not_frozen());
  CO_TRY(state_.ensure_unlocked(message.enforce_guild_lock));
  CO_TRY(state_.ensure_keychain_has_answered());
  if (!state_.is<registration::NewInProgress>() && !state_.awaits_config)
    CO_TRY(state_.ensure_registration());
  auto active = state_.any_registration();
  auto delay = active && active->config.connector_config ? connector_delay : 0s;
  co_return StateRequestOutcome::deferred(
      delete_at_service(state_.storage, co_await delete_active(), delay));
}

Served Deletion::on_delete_all(ConfigRequest<request::DeleteAllRegistrations> message) {
  CO_TRY(state_.ensure_not_frozen());
  CO_TRY(state_.ensure_unlocked(message.enforce_guild_lock));
  CO_TRY(state_.ensure_keychain_has_answered());
  co_return co_await delete_everything(IpcStatus::Success);
}

// Whoever removes the client has ended an update that was being installed. So the freeze ends too,
// during which the API actor sends nothing. A service that does not answer is reported, because
// nobody repeats the requests when the client is gone.
Served Deletion::on_retire(ConfigRequest<request::RetireDevice>) {
  LOG_INFO("The client is being removed; deleting all registrations and enrolling no more");
  state_.is_retired = true;
  if (std::exchange(state_.is_frozen, false)) {
    co_await bus::send_update(
        registration::PackageUpdateStateChanged{machine::PackageUpdateState::Idle});
  }
  co_return co_await delete_everything(IpcStatus::Timeout);
}

Served Deletion::on_reset_settings(ConfigRequest<request::ResetSettings> message) {
  CO_TRY(state_.ensure_not_frozen());
  CO_TRY(state_.ensure_unlocked(message.enforce_guild_lock));
  CO_TRY(state_.ensure_keychain_has_answered());
  co_await active_.delete_mtls_identities();
  if (auto old = co_await drop_active()) co_await active_.retire(*old);
  CO_TRY(outcome_of(co_await state_.manager.reset()));
  co_return IpcStatus::Success;
}

Task<StateRequestOutcome> Deletion::delete_everything(IpcStatus::Code if_service_is_silent) {
  auto keys = co_await hardware_keys();
  // When the client is gone, nobody repeats the requests that have had no answer yet.
  auto deleted = co_await state_.storage.list_retired();
  for (auto& secrets : co_await delete_active()) deleted.push_back(std::move(secrets));
  for (auto& secrets : co_await delete_cached()) deleted.push_back(std::move(secrets));
  co_return StateRequestOutcome::deferred(delete_at_service_with_keys(
      state_.storage, std::move(deleted), std::move(keys), if_service_is_silent));
}

Task<std::vector<RegistrationSecrets>> Deletion::delete_active() {
  co_await active_.delete_mtls_identities();
  co_await bus::send(daemon_status::Disconnect{
      daemon_status::Unable{daemon_status::RegistrationMissing{manual_deletion}}});
  std::vector<Secrets> deleted;
  if (auto old = co_await drop_active()) {
    co_await VirtualNetworks::forget(old->registration_id);
    deleted.push_back(*old);
  }
  const auto& manager = state_.manager;
  // The policy goes first: while it locks the switch, the user's own is set with it.
  require(co_await manager.update_api(std::nullopt));
  require(co_await manager.update_user_prefs_with(settings_manager::forget_organization()));
  require(co_await manager.reset_final_overrides());
  co_await sync_.sync_registration_state();
  co_return deleted;
}

Task<std::vector<RegistrationSecrets>> Deletion::delete_cached() const {
  using enum vayl_storage::RegistrationCacheType;
  const auto& storage = state_.storage;
  std::vector<Secrets> deleted;
  auto users = co_await storage.enumerate_orgs_from_cache();
  if (!users) co_return deleted;
  for (const auto& [user, known] : *users) {
    if (known.active_org) {
      auto secrets = co_await storage.pop_reg_secrets(*known.active_org, user.name, Active);
      co_await note_deletion(&storage, std::move(secrets), &deleted);
    }
    co_await storage.delete_registration_config(user.name);
    for (const auto& organization : known.cached_orgs) {
      auto secrets = co_await storage.pop_reg_secrets(organization, user.name, Cached);
      co_await note_deletion(&storage, std::move(secrets), &deleted);
    }
  }
  for (const auto& secrets : deleted) co_await VirtualNetworks::forget(secrets.registration_id);
  co_return deleted;
}

Task<std::optional<RegistrationSecrets>> Deletion::drop_active() {
  auto old = state_.any_registration();
  auto unfinished = std::exchange(state_.awaits_config, nullptr);  // its config would revive it
  std::optional<Secrets> secrets;
  if (old) {
    secrets = old->secrets;
  } else if (unfinished) {
    secrets = unfinished->secrets;
  }
  // Comes first: if the daemon ended in between, nobody could ask the service for the deletion.
  if (secrets) co_await state_.storage.add_retired(*secrets);
  posture_.stop();
  enrolment_.forget_enrolments();
  state_.registration.send(registration::Missing{manual_deletion});
  if (old) {
    co_await state_.storage.delete_registration(*old);
  } else if (secrets) {
    co_await state_.storage.delete_by_id(secrets->registration_id);
  }
  co_return secrets;
}

}  // namespace actor_configuration
