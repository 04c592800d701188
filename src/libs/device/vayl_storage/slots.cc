/*
 * Keeps a registration in two places that have to agree, its secrets in the keychain and its
 * config in a file, and lists organisations' registrations in a cache. write_active() stores all
 * three, load() reads them back and deletes a pair whose registration ids differ, park() moves
 * secrets to an organisation's slot, and pop() and the delete functions take them out. Secrets are
 * separate for each account, while the config file is a single one. The operations take several
 * steps over this shared state without a lock, so the order of steps decides what an interruption
 * leaves behind.
 */
#include "vayl_storage/slots.h"

#include <cstdio>

#include "error/try.h"
#include "events/log.h"
#include "fs/remove.h"
#include "paths/paths.h"
#include "registration/stored_secrets.h"
#include "vayl_storage/accounts.h"
#include "vayl_storage/config_file.h"
#include "vayl_storage/deletions.h"

namespace vayl_storage::slots {

using identifiers::RegistrationId;
using registration::Registration;
using registration::RegistrationConfig;
using registration::RegistrationSecrets;
using settings::Organization;
using enum StorageError::Kind;
using enum RegistrationCacheType;

namespace {

// With no organisation and no flag set, its entry name is plain "VAYL"; the account tells one
// user's active secrets from another's.
const KeyStoreEntry active_slot;

std::string debug_text(const std::optional<settings::Config>& config_name) {
  return config_name ? "Some(" + to_debug(*config_name) + ")" : "None";
}

// A text that does not parse gives a Json error, which is neither absence nor silence to
// StorageError, so callers can tell a damaged item from a missing one.
Result<RegistrationSecrets> parse_secrets(const secret::Text& text) {
  auto secrets = registration::read_stored_secrets(text.reveal());
  if (!secrets) return fail(Json, secrets.error());
  return *std::move(secrets);
}

// On failure the secrets travel along in the error, so that the caller can fetch the config and
// need not read the keychain again. `failure` refers into `config`, so the changes made to it are
// returned. Both branches expect read_config_file() to have set a source.
Result<RegistrationConfig> read_config(const SecretsWithoutConfig& found) {
  auto config = read_config_file();
  if (config) return config;
  StorageError& failure = config.error();
  if (failure.kind == ConfigFileMissing) {
    LOG_DEBUG_TO(target, "Registration config file missing or unreadable")
        .with("io_err", *failure.source)
        .with("config_name", debug_text(found.config_name));
    // The text for ConfigFileMissing is complete without a source, and to_text() would append one
    // directly to it.
    failure.source.reset();
  } else {
    LOG_DEBUG_TO(target, "Registration config file corrupted")
        .with("parse_error", *failure.source)
        .with("config_name", debug_text(found.config_name));
  }
  failure.found = std::make_shared<const SecretsWithoutConfig>(found);
  return config;
}

fs::Result<> remove_config() { return fs::remove_file_nofollow(paths::system_reg_config_path()); }

// False as well when the config is missing or cannot be read: only a config that names a different
// id counts.
bool config_is_of_another(const RegistrationId& id) {
  auto config = read_config_file();
  return config && config->registration_id != id;
}

Result<> delete_mismatched_registration(const std::string& account,
                                        const RegistrationSecrets& secrets,
                                        const RemoveKey& remove_key) {
  // The secrets go first. If that fails, cache and config are still untouched and the next load()
  // meets the same mismatch; once they are gone, later failures are only logged.
  TRY(delete_from_keyring(active_slot, account));
  if (auto removed = cache::remove_user_active_registration(account); !removed) {
    LOG_WARN_TO(target, "Failed to remove mismatched registration from cache")
        .with("err", removed.error());
  }
  forget_key(secrets, remove_key);
  if (auto removed = remove_config(); !removed) {
    LOG_WARN_TO(target, "Failed to remove mismatched registration config")
        .with("err", removed.error());
  }
  return {};
}

// Somebody has deleted the registration while the keychain did not give its secrets.
Result<> delete_marked(const std::string& account, const RegistrationSecrets& secrets,
                       const RemoveKey& remove_key) {
  LOG_INFO_TO(target, "Deleting the active registration, which was marked as deleted")
      .with("registration_id", secrets.registration_id);
  // The secrets are handed to the deletions before their item leaves the keychain, and the mark
  // goes last. If deleting the item fails, the mark is still there and the next load() starts
  // over, adding the same secrets once more.
  deletions::add(secrets);
  TRY(delete_from_keyring(active_slot, account));
  std::ignore = cache::remove_user_active_registration(account);
  forget_key(secrets, remove_key);
  remove_deletion_mark();
  return {};
}

void backfill_account_id(RegistrationSecrets& secrets, const RegistrationConfig& config,
                         const std::string& account) {
  secrets.account_id = config.account.id();
  LOG_DEBUG_TO(target, "Backfilling account_id on legacy registration secret")
      .with("account_id", *secrets.account_id);
  // A failed save does no harm to this run: the caller's secrets have the id already, and the
  // stored ones still lack it, so the next load() comes here again.
  if (auto saved = save_to_keyring(active_slot, account, record::to_secret_json(secrets)); !saved) {
    LOG_WARN_TO(target,
                "Failed to persist backfilled account_id; continuing with in-memory value (will "
                "retry on next load)")
        .with("err", saved.error());
  }
}

// The config of the registration before leaves first, so that a kill between the two writes finds
// none rather than a wrong one. It is renamed: it can come back then, even on a full disk.
Result<> replace_active_secrets(const std::string& account, const RegistrationSecrets& secrets) {
  auto config = paths::system_reg_config_path();
  auto aside = config + ".replaced";
  // A config of the same registration stays in place, since it still fits the new secrets. If
  // renaming fails, the config is removed instead and cannot be brought back.
  bool is_aside = config_is_of_another(secrets.registration_id) &&
                  (std::rename(config.c_str(), aside.c_str()) == 0 || remove_config());
  auto saved = save_to_keyring(active_slot, account, record::to_secret_json(secrets));
  // The old secrets are still in the keychain after a failed save, so their config returns to its
  // place beside them. After a successful save the next line discards it.
  if (!saved && is_aside) std::rename(aside.c_str(), config.c_str());
  std::ignore = fs::remove_file_nofollow(aside);
  return saved;
}

void cache_as_active(const std::string& account, const RegistrationConfig& config) {
  auto organization = config.organization();
  if (!organization) return;
  // Adding to the cache comes first since it makes the file, which the device's id needs.
  if (auto added = cache::add_to_cache(account, *organization, Active); !added) {
    LOG_ERROR_TO(target, "Failed to store registration to cache").with("err", added.error());
  }
  auto* device = std::get_if<registration::MultiUser>(&config.device_identifiers);
  if (device && device->physical_device_id) {
    std::ignore = cache::set_physical_device_id(*organization, *device->physical_device_id);
  }
}

// The cache does not know the registrations of consumers. They only ever lie in one slot, which may
// hold a successor by now.
void delete_consumer(const RegistrationId& id, const RemoveKey& remove_key) {
  auto active = read_secrets(active_slot, system_account);
  // The id comes from the secrets if they can be read, otherwise from the config. If neither gives
  // one, the deletion goes ahead.
  if (active ? active->registration_id != id : config_is_of_another(id)) {
    LOG_INFO_TO(target, "Keeping the active registration, which is not the one to delete")
        .with("registration_id", id);
    return;
  }
  delete_active(system_account, RegistrationKind::System, remove_key);
}

// Tries the active slot and then the organisations' slots. Passing `id` to pop() leaves secrets
// with other ids where they are, and a slot that cannot be read is passed over.
std::optional<RegistrationSecrets> pop_by_id(const std::string& account,
                                             const UserRegistrations& known,
                                             const RegistrationId& id) {
  if (known.active_org) {
    if (auto secrets = pop(account, *known.active_org, Active, id)) {
      // Only active secrets have a config beside them; parked ones were stored without any.
      delete_config(account);
      return secrets;
    }
  }
  for (const auto& org : known.cached_orgs) {
    if (auto secrets = pop(account, org, Cached, id)) return secrets;
  }
  return std::nullopt;
}

}  // namespace

Result<RegistrationSecrets> read_secrets(const KeyStoreEntry& entry, const std::string& account) {
  return parse_secrets(TRY(get_from_keyring(entry, account)));
}

Result<Registration> load(const std::string& account,
                          const std::optional<settings::Config>& config_name, RegistrationKind kind,
                          const RemoveKey& remove_key) {
  auto found = read_secrets(active_slot, account);
  // Comes before the config is read, so a marked registration is deleted even when its config is
  // missing or damaged. The caller sees NotFound, as if there were none.
  if (found && is_marked_as_deleted(found->registration_id)) {
    TRY(delete_marked(account, *found, remove_key));
    return std::unexpected(StorageError{NotFound});
  }
  // A mark is out of date once the keychain gives secrets with another id or says there are none.
  // After any other error it stays, so that the deletion can be made up for when the keychain
  // answers again.
  if (found || found.error().is_absence()) remove_deletion_mark();  // of an earlier one
  auto secrets = TRY(std::move(found));
  reconcile_user_id(secrets, account, kind);
  auto config = TRY(read_config({secrets, config_name, kind}));
  if (secrets.registration_id != config.registration_id) {
    LOG_WARN_TO(target, "Deleting active registration with mismatched secrets and config")
        .with("secrets_registration_id", secrets.registration_id)
        .with("config_registration_id", config.registration_id)
        .with("registration_kind", kind)
        .with("username", account);
    TRY(delete_mismatched_registration(account, secrets, remove_key));
    return std::unexpected(StorageError{RegistrationMismatch});
  }
  // Has to follow the comparison of ids, which ensures that the account id comes from the config
  // of this same registration.
  if (!secrets.account_id) backfill_account_id(secrets, config, account);

  auto loaded = Registration::new_from_components(std::move(secrets), std::move(config));
  LOG_DEBUG_TO(target, "{} registration loaded {}", account, loaded);
  // Adding it on each load puts an organisation's registration back into a cache that has lost it.
  // Without an entry there, delete_by_id() could not find it.
  if (auto organization = loaded.config.organization()) {
    if (auto added = cache::add_to_cache(account, *organization, Active); !added) {
      LOG_ERROR_TO(target, "Failed to store active registration to cache")
          .with("err", added.error());
    }
  }
  return loaded;
}

Result<bool> write_active(const Registration& registration) {
  auto account = user_for_registration(registration);
  LOG_INFO_TO(target, "Saving registration to active slot")
      .with("config_name", debug_text(registration.config.config_name()))
      .with("username", account);
  // Until the new secrets are stored, nothing else changes: on failure the deletion mark still
  // stands for the old ones.
  TRY(replace_active_secrets(account, registration.secrets));
  remove_deletion_mark();
  // If this fails, an older config of the same registration stays: a start without a network could
  // fetch none.
  auto written = write_config_file(registration.config);
  if (!written) {
    LOG_ERROR_TO(target, "Failed to store registration config to disk")
        .with("err", written.error());
  }
  cache_as_active(account, registration.config);
  return written.has_value();
}

Result<> park(const std::string& account, const Organization& org) {
  // The text is passed on without being parsed, so even secrets that read_secrets() would reject
  // can be parked. Saving compresses it, which also brings an item in the legacy form up to date.
  auto text = TRY(get_from_keyring(active_slot, account));
  TRY(save_to_keyring({org}, account, text));
  // Listed before it leaves the active slot: what the cache does not list, nobody finds again.
  if (auto added = cache::add_to_cache(account, org, Cached); !added) {
    LOG_ERROR_TO(target, "add_to_cache returned error:").with("err", added.error());
  }
  // The copy exists by now, so a failure here leaves the secrets in both slots rather than in
  // none.
  std::ignore = delete_from_keyring(active_slot, account);
  return {};
}

std::optional<RegistrationSecrets> pop(const std::string& account, const Organization& org,
                                       RegistrationCacheType slot,
                                       const std::optional<RegistrationId>& expected) {
  // `org` selects the keychain item only for Cached. For Active it merely tells the cache which
  // entry to remove.
  KeyStoreEntry entry = slot == Cached ? KeyStoreEntry{org} : active_slot;
  auto text = get_from_keyring(entry, account);
  if (!text) {
    LOG_ERROR_TO(target, "get_secret_string returned error:").with("err", text.error());
    return std::nullopt;
  }
  auto secrets = parse_secrets(*text);
  if (!secrets) {
    LOG_ERROR_TO(target, "Failed to parse registration secrets").with("err", secrets.error());
    return std::nullopt;
  }
  if (expected && secrets->registration_id != *expected) return std::nullopt;
  // Secrets are returned only once their item is gone. If it cannot be deleted, the caller gets
  // nothing and the slot stays as it was.
  if (auto deleted = delete_from_keyring(entry, account); !deleted) {
    LOG_ERROR_TO(target, "Failed to delete secret string").with("err", deleted.error());
    return std::nullopt;
  }
  if (auto removed = cache::remove_from_cache(account, org, slot); !removed) {
    LOG_ERROR_TO(target, "remove_from_cache returned error:").with("err", removed.error());
  }
  return *std::move(secrets);
}

void delete_active(const std::string& account, RegistrationKind kind, const RemoveKey& remove_key) {
  LOG_INFO_TO(target, "Deleting Registration")
      .with("registration_kind", kind)
      .with("username", account);
  std::ignore = cache::remove_user_active_registration(account);
  // The id of a hardware key is part of the secrets, so they have to be read before their item is
  // deleted. If they cannot be read, the key is left alone and the deletion goes on.
  if (auto secrets = read_secrets(active_slot, account)) forget_key(*secrets, remove_key);
  if (auto deleted = delete_from_keyring(active_slot, account); !deleted) {
    LOG_ERROR_TO(target, "Failed to delete keystore secret")
        .with("err", deleted.error())
        .with("username", account);
  }
  std::ignore = remove_config();
}

void delete_by_id(const RegistrationId& id, const RemoveKey& remove_key) {
  if (!id.is_team()) return delete_consumer(id, remove_key);
  // A cache that cannot be read counts as empty, so the search ends at the error below.
  auto users = cache::enumerate_orgs_from_cache().value_or(RegistrationsByUser());
  for (const auto& [user, known] : users) {
    // Stops at the first slot that held the id; its secrets are already deleted by then, and only
    // the hardware key is left to remove.
    if (auto secrets = pop_by_id(user.name, known, id)) return forget_key(*secrets, remove_key);
  }
  LOG_ERROR_TO(target, "Registration cache out of sync with daemon");
}

void delete_config(const std::string& account) {
  if (account == system_account || account == pre_login_account) {
    std::ignore = remove_config();
    return;
  }
  LOG_WARN_TO(
      target,
      "Skipping delete_registration_config for non-sentinel username on non-Windows platform")
      .with("username", account);
}

void forget_key(const RegistrationSecrets& secrets, const RemoveKey& remove_key) {
  // Other kinds of persistence have no separate key to remove. `remove_key` may be empty, and then
  // a hardware key stays.
  auto* hardware = std::get_if<registration::Hardware>(&secrets.registration_persistence);
  if (hardware && remove_key) remove_key(secrets.registration_id, hardware->key_id);
}

}  // namespace vayl_storage::slots
