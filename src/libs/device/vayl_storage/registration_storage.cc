/*
 * Turns the blocking work on the keychain, the config file and the cache file into tasks. An
 * operation copies its arguments into a closure, which runs on the blocking pool under one mutex
 * and calls slots, deletions, cache or the config file. What this layer adds is the choice of the
 * account and the form of a failure: operations with a Result turn an exception into a JoinError,
 * while the others let it through to whoever awaits them.
 */
#include "vayl_storage/registration_storage.h"

#include <mutex>

#include "async/blocking.h"
#include "error/try.h"
#include "events/log.h"
#include "vayl_storage/accounts.h"
#include "vayl_storage/config_file.h"
#include "vayl_storage/deletions.h"
#include "vayl_storage/secret_data.h"
#include "vayl_storage/slots.h"

namespace vayl_storage {

using registration::Registration;
using settings::Organization;
using Secrets = RegistrationStorage::Secrets;

namespace {

// A job whose task was dropped goes on, and must not meet the next one half way.
std::mutex turn;

// The lock is taken inside the job, so a thread of the pool waits for the turn and not the one
// that runs the task. The mutex is not recursive: a job must never wait for another job of this
// storage.
template <class T>
async::Task<T> on_pool(std::function<T()> job) {
  // The closure owns the job, since this coroutine's frame may be gone before the job ends.
  auto running = async::blocking([job = std::move(job)] {
    std::lock_guard lock(turn);
    return job();
  });
  co_return co_await running;
}

// Only what derives from std::exception becomes a JoinError; anything else passes through.
template <class T>
async::Task<Result<T>> try_on_pool(std::function<Result<T>()> job) {
  try {
    co_return co_await on_pool(std::move(job));
  } catch (const std::exception& thrown) {
    co_return fail(StorageError::Kind::JoinError, thrown.what());
  }
}

}  // namespace

async::Task<Result<Registration>> RegistrationStorage::load(
    std::optional<std::string> username, std::optional<settings::Config> config_name,
    RegistrationKind kind) const {
  // The job may outlive both the caller's arguments and this object, so it holds copies. The
  // callback is named in the capture because a plain use of remove_key_ would capture `this`
  // instead.
  return try_on_pool<Registration>([=, remove_key = remove_key_]() -> Result<Registration> {
    // A given username decides the account, and the kind is then merely passed on. Otherwise the
    // lookup may fail, and TRY returns its error before any slot is touched.
    auto account = username ? Result<std::string>(*username) : user_for_kind(kind);
    return slots::load(TRY(account), config_name, kind, remove_key);
  });
}

async::Task<Result<bool>> RegistrationStorage::write_active(Registration registration) const {
  return try_on_pool<bool>([=] { return slots::write_active(registration); });
}

async::Task<Result<>> RegistrationStorage::persist_config(
    registration::RegistrationConfig config) const {
  // The id is not compared with that of the stored secrets, so the caller must pass the config of
  // the active registration.
  return try_on_pool<void>([=] { return write_config_file(config); });
}

async::Task<Result<>> RegistrationStorage::save_reg_secrets_to_org(Organization org,
                                                                   RegistrationKind kind) const {
  return try_on_pool<void>([=]() -> Result<> {
    LOG_INFO_TO(slots::target, "Saving secret data")
        .with("org", org)
        .with("registration_kind", kind);
    return slots::park(TRY(user_for_kind(kind)), org);
  });
}

async::Task<std::optional<Secrets>> RegistrationStorage::pop_reg_secrets(
    Organization org, std::string user, RegistrationCacheType slot) const {
  return on_pool<std::optional<Secrets>>([=] {
    LOG_INFO_TO(slots::target, "Popping secret data")
        .with("org", org)
        .with("user", user)
        .with("cache_type", slot);
    return slots::pop(user, org, slot);
  });
}

async::Task<Result<Secrets>> RegistrationStorage::get_reg_secrets_for_org(
    Organization org, RegistrationKind kind) const {
  return try_on_pool<Secrets>([=]() -> Result<Secrets> {
    LOG_INFO_TO(slots::target, "Getting secret data")
        .with("org", org)
        .with("registration_kind", kind);
    auto account = TRY(user_for_kind(kind));
    // An entry with an organisation names its parked slot; the empty entry in
    // get_reg_secrets_for_user() names the active one. Neither read takes the secrets out.
    return slots::read_secrets({org}, account);
  });
}

async::Task<Result<Secrets>> RegistrationStorage::get_reg_secrets_for_org_and_user(
    Organization org, std::string user) const {
  return try_on_pool<Secrets>([=] {
    LOG_INFO_TO(slots::target, "Getting secret data").with("org", org).with("user", user);
    return slots::read_secrets({org}, user);
  });
}

async::Task<Result<Secrets>> RegistrationStorage::get_reg_secrets_for_user(std::string user) const {
  return try_on_pool<Secrets>([=] {
    LOG_INFO_TO(slots::target, "Getting secret data").with("user", user);
    return slots::read_secrets({}, user);
  });
}

async::Task<error::IoResult<RegistrationsByUser>> RegistrationStorage::enumerate_orgs_from_cache()
    const {
  return on_pool<error::IoResult<RegistrationsByUser>>(cache::enumerate_orgs_from_cache);
}

async::Task<std::optional<User>> RegistrationStorage::get_active_user_from_cache() const {
  return on_pool<std::optional<User>>(cache::get_active_user_from_cache);
}

async::Task<std::optional<identifiers::PhysicalDeviceId>>
RegistrationStorage::get_physical_device_id(Organization org) const {
  return on_pool<std::optional<identifiers::PhysicalDeviceId>>(
      [=] { return cache::get_physical_device_id(org); });
}

async::Task<> RegistrationStorage::delete_registration(Registration registration) const {
  // The kind and the account come from the registration passed in, not from what is stored.
  return on_pool<void>([=, remove_key = remove_key_] {
    auto kind = kind_of(registration);
    LOG_INFO_TO(slots::target, "Deleting loaded registration")
        .with("registration_id", registration.config.registration_id)
        .with("registration_kind", kind);
    slots::delete_active(user_for_registration(registration), kind, remove_key);
  });
}

async::Task<> RegistrationStorage::delete_by_id(identifiers::RegistrationId id) const {
  return on_pool<void>([=, remove_key = remove_key_] { slots::delete_by_id(id, remove_key); });
}

async::Task<> RegistrationStorage::delete_registration_config(std::string username) const {
  return on_pool<void>([=] { slots::delete_config(username); });
}

void RegistrationStorage::issue_tpm_deletion_from_secrets(const Secrets& secrets) const {
  // Not a job: this takes no turn, so it can run beside one.
  slots::forget_key(secrets, remove_key_);
}

async::Task<> RegistrationStorage::delete_unread() const {
  return on_pool<void>([=] {
    // Touches only files beside the keychain, so it works while that is silent. The task carries
    // no error; a caller that must know whether the mark was left asks is_unread_deleted().
    if (auto marked = mark_unread_as_deleted(); !marked)
      LOG_ERROR_TO(slots::target, "Failed to mark the registration as deleted")
          .with("err", marked.error());
  });
}

async::Task<bool> RegistrationStorage::is_unread_deleted() const {
  return on_pool<bool>(has_deletion_mark);
}

async::Task<bool> RegistrationStorage::can_store() const {
  return on_pool<bool>([] { return try_keyring().has_value(); });
}

async::Task<> RegistrationStorage::add_deletion(Secrets secrets) const {
  // The turn keeps the read, change and write in deletions from overlapping with those of another
  // job.
  return on_pool<void>([=] { deletions::add(secrets); });
}

async::Task<> RegistrationStorage::remove_deletion(identifiers::RegistrationId id) const {
  return on_pool<void>([=] { deletions::remove(id); });
}

async::Task<std::vector<Secrets>> RegistrationStorage::list_deletions() const {
  return on_pool<std::vector<Secrets>>(deletions::list);
}

}  // namespace vayl_storage
