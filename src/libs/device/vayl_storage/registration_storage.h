// Stores registrations, so that they survive restarts of the daemon.
//
//   RegistrationStorage storage([](auto registration, auto key) { /* have the key removed */ });
//   auto loaded = co_await storage.load(std::nullopt, std::nullopt, RegistrationKind::System);
//
// A registration lies in three places: its secrets in the keychain, its config in conf.json, and
// its organisation in the cache file. Each account of the keychain has one active slot, and one for
// each organisation whose registration is parked; there is one conf.json for all.
//
// The secrets are what counts: a config that is missing can be fetched again, whereas one of
// another registration makes load() erase both. So write_active() never leaves such a file,
// wherever it stops.

#pragma once

#include <functional>

#include "async/task.h"
#include "registration/registration.h"
#include "vayl_storage/cache.h"
#include "vayl_storage/storage_error.h"

namespace vayl_storage {

struct SecretsWithoutConfig {
  registration::RegistrationSecrets secrets;
  std::optional<settings::Config> config_name;
  RegistrationKind registration_kind;
};

// Called with the hardware key of a deleted registration, on a thread of the blocking pool.
using RemoveKey = std::function<void(identifiers::RegistrationId, device_keys::KeyId)>;

// Holds no state; copy it freely. Each operation is one job of the blocking pool, which runs to its
// end even when the task is dropped. The jobs of this process take turns.
class RegistrationStorage {
 public:
  template <class T = void>
  using Task = async::Task<Result<T>>;
  using Secrets = registration::RegistrationSecrets;

  explicit RegistrationStorage(RemoveKey remove_key = {}) : remove_key_(std::move(remove_key)) {}

  // ---- The active registration. Without `username` the kind names the account. ----
  Task<registration::Registration> load(std::optional<std::string> username,
                                        std::optional<settings::Config> config_name,
                                        RegistrationKind kind) const;
  // Succeeds once the secrets are stored; on failure all is as it was. False if the config could
  // not be stored beside them.
  Task<bool> write_active(registration::Registration registration) const;
  Task<> persist_config(registration::RegistrationConfig config) const;

  // ---- Switching between organisations ----
  // Parks the active registration: moves its secrets into the organisation's slot.
  Task<> save_reg_secrets_to_org(settings::Organization org, RegistrationKind kind) const;
  // Takes the secrets out of a slot, and logs why there are none. Until they are written elsewhere
  // they are in memory only: to switch safely, get them, write_active(), and pop last.
  async::Task<std::optional<Secrets>> pop_reg_secrets(settings::Organization org, std::string user,
                                                      RegistrationCacheType slot) const;

  // ---- Looking ----
  Task<Secrets> get_reg_secrets_for_org(settings::Organization org, RegistrationKind kind) const;
  Task<Secrets> get_reg_secrets_for_org_and_user(settings::Organization org,
                                                 std::string user) const;
  Task<Secrets> get_reg_secrets_for_user(std::string user) const;  // of the active slot
  async::Task<error::IoResult<RegistrationsByUser>> enumerate_orgs_from_cache() const;
  async::Task<std::optional<User>> get_active_user_from_cache() const;
  async::Task<std::optional<identifiers::PhysicalDeviceId>> get_physical_device_id(
      settings::Organization org) const;

  // ---- Deleting. What cannot be removed is logged. ----
  async::Task<> delete_registration(registration::Registration registration) const;
  // Deletes the registration from the slot that holds it.
  async::Task<> delete_by_id(identifiers::RegistrationId id) const;
  // Works only for the two accounts that belong to no user.
  async::Task<> delete_registration_config(std::string username) const;
  void issue_tpm_deletion_from_secrets(const Secrets& secrets) const;
  // For a keychain that does not answer: has load() delete the active registration as soon as that
  // can be read, and leave it to the list below.
  async::Task<> delete_unread() const;
  async::Task<bool> is_unread_deleted() const;
  // Whether the keychain stores new items, even if it cannot give those that it has.
  async::Task<bool> can_store() const;

  // ---- Deletions that the service has still to carry out ----
  async::Task<> add_deletion(Secrets secrets) const;  // without its tunnel keys
  async::Task<> remove_deletion(identifiers::RegistrationId id) const;
  async::Task<std::vector<Secrets>> list_deletions() const;

 private:
  RemoveKey remove_key_;
};

}  // namespace vayl_storage
