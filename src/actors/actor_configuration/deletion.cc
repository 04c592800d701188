#include "actor_configuration/deletion.h"

#include "actor_configuration/enrolment.h"
#include "actor_configuration/posture.h"
#include "actor_configuration/settings_sync.h"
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
using vayl_db::tpm_keys::TpmKeyRow;

namespace {

constexpr registration::Invalidated manual_deletion{
    registration::RegistrationInvalidatedReason::ManualDeletion};
constexpr auto connector_delay = 6s;
constexpr auto service_patience = 5s;
constexpr auto hardware_patience = 30s;

// Returns whether the service has answered all requests. A request that outlasts the patience goes
// on, but nobody waits for it.
Task<bool> is_told(std::vector<DeviceDeletions::Answer> answers, async::Duration patience) {
  const auto deadline = async::after(patience);
  bool has_answered = true;
  for (auto& answer : answers) {
    auto received = co_await async::timeout_at(deadline, answer.receive());
    has_answered &= received && received->value_or(false);
  }
  co_return has_answered;
}

Task<IpcResponse> await_service(std::vector<DeviceDeletions::Answer> answers,
                                async::Duration patience) {
  std::ignore = co_await is_told(std::move(answers), patience);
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

Task<IpcResponse> await_service_and_delete_keys(std::vector<DeviceDeletions::Answer> answers,
                                                std::vector<device_keys::KeyId> keys,
                                                IpcStatus::Code if_service_is_silent) {
  const bool has_answered = co_await is_told(std::move(answers), service_patience);
  auto all_are_deleted = co_await bus::ask(tpm::DeleteTpmKeys{std::move(keys)}, hardware_patience);
  if (!all_are_deleted) {
    LOG_ERROR("Failed to delete all TPM keys").with("err", all_are_deleted.error());
  } else if (!*all_are_deleted) {
    LOG_WARN(
        "Some TPM keys could not be deleted; retained entries will be retried by periodic cleanup");
  }
  co_return has_answered ? IpcStatus::Success : if_service_is_silent;
}

}  // namespace

Deletion::Deletion(State& state, ActiveRegistration& active, DeviceDeletions& device_deletions,
                   Enrolment& enrolment, SettingsSync& sync, Posture& posture, bus::Inbox& inbox)
    : state_(state),
      active_(active),
      device_deletions_(device_deletions),
      enrolment_(enrolment),
      sync_(sync),
      posture_(posture) {
  serve(inbox, this, &Deletion::on_delete);
  serve(inbox, this, &Deletion::on_delete_all);
  serve(inbox, this, &Deletion::on_retire);
  serve(inbox, this, &Deletion::on_reset_settings);
}

Served Deletion::on_delete(ConfigRequest<request::DeleteRegistration> message) {
  CO_TRY(state_.ensure_not_frozen());
  CO_TRY(state_.ensure_unlocked(message.enforce_guild_lock));
  if (!state_.is<registration::NewInProgress>() && !state_.awaits_stored())
    CO_TRY(state_.ensure_registration());
  auto active = state_.any_registration();
  auto delay = active && active->config.connector_config ? connector_delay : 0s;
  co_return StateRequestOutcome::deferred(
      await_service(co_await delete_active(delay), delay + service_patience));
}

Served Deletion::on_delete_all(ConfigRequest<request::DeleteAllRegistrations> message) {
  CO_TRY(state_.ensure_not_frozen());
  CO_TRY(state_.ensure_unlocked(message.enforce_guild_lock));
  CO_TRY(co_await state_.ensure_keychain_works());
  co_return co_await delete_everything(IpcStatus::Success);
}

// Whoever removes the client has ended an update that was being installed. So the freeze ends too,
// during which the API actor sends nothing. A service that does not answer is reported, because
// nobody repeats the requests when the client is gone.
Served Deletion::on_retire(ConfigRequest<request::RetireDevice>) {
  LOG_INFO("The client is being removed; deleting all registrations and enrolling no more");
  state_.is_being_removed = true;
  if (std::exchange(state_.is_frozen, false)) {
    co_await bus::send_update(
        registration::PackageUpdateStateChanged{machine::PackageUpdateState::Idle});
  }
  co_return co_await delete_everything(IpcStatus::Timeout);
}

Served Deletion::on_reset_settings(ConfigRequest<request::ResetSettings> message) {
  CO_TRY(state_.ensure_not_frozen());
  CO_TRY(state_.ensure_unlocked(message.enforce_guild_lock));
  co_await active_.delete_mtls_identities();
  co_await drop_active();
  CO_TRY(outcome_of(co_await state_.manager.reset()));
  co_return IpcStatus::Success;
}

Task<StateRequestOutcome> Deletion::delete_everything(IpcStatus::Code if_service_is_silent) {
  auto keys = co_await hardware_keys();
  co_await delete_active({});
  co_await delete_stored();
  // Requests earlier deletions again too: when the client is gone, nobody repeats them.
  auto answers = co_await device_deletions_.request_all();
  // The service cannot be told yet of a registration that the keychain does not give.
  if (state_.keychain_is_silent) answers.push_back(async::oneshot<bool>().receiver);
  co_return StateRequestOutcome::deferred(
      await_service_and_delete_keys(std::move(answers), std::move(keys), if_service_is_silent));
}

auto Deletion::delete_active(async::Duration delay) -> Task<Answers> {
  co_await active_.delete_mtls_identities();
  co_await bus::send(daemon_status::Disconnect{
      daemon_status::Unable{daemon_status::RegistrationMissing{manual_deletion}}});
  auto answers = co_await drop_active(delay);
  const auto& manager = state_.manager;
  // The policy goes first: while it locks the switch, the user's own is set with it.
  require(co_await manager.update_api(std::nullopt));
  require(co_await manager.update_user_prefs_with(settings_manager::forget_organization()));
  require(co_await manager.reset_final_overrides());
  co_await sync_.sync_registration_state();
  co_return answers;
}

Task<> Deletion::delete_stored() const {
  using enum vayl_storage::RegistrationCacheType;
  auto users = co_await state_.storage.enumerate_orgs_from_cache();
  for (const auto& [user, known] : users.value_or(vayl_storage::RegistrationsByUser())) {
    if (known.active_org)
      co_await device_deletions_.request_stored(*known.active_org, user.name, Active);
    co_await state_.storage.delete_registration_config(user.name);
    for (const auto& organization : known.cached_orgs)
      co_await device_deletions_.request_stored(organization, user.name, Cached);
  }
}

auto Deletion::drop_active(async::Duration delay) -> Task<Answers> {
  auto old = state_.any_registration();
  auto unfinished = std::exchange(state_.awaits_config, nullptr);  // its config would revive it
  Answers answers;
  // Comes first: if the daemon ended in between, nobody could ask the service for the deletion.
  if (old || unfinished)
    answers.push_back(
        co_await device_deletions_.request(old ? old->secrets : unfinished->secrets, delay));
  if (state_.keychain_is_silent) {
    co_await state_.storage.delete_unread();
    state_.is_unread_deleted = true;
  }
  posture_.stop();
  enrolment_.forget_enrolments();
  state_.registration.send(registration::Missing{manual_deletion});
  if (old) {
    co_await state_.storage.delete_registration(*old);
  } else if (unfinished) {
    co_await state_.storage.delete_by_id(unfinished->secrets.registration_id);
  }
  co_return answers;
}

}  // namespace actor_configuration
