// The blocking parts of RegistrationStorage's operations, which run one at a time.

#pragma once

#include "vayl_storage/registration_storage.h"
#include "vayl_storage/secret_data.h"

namespace vayl_storage::slots {

inline constexpr const char* target = "vayl_storage::registration::registration_storage";

Result<registration::RegistrationSecrets> read_secrets(const KeyStoreEntry& entry,
                                                       const std::string& account);
// Does more than read: it may delete a marked or mismatched registration, save a missing account
// id and update the cache. A missing or damaged config is reported with the secrets attached.
Result<registration::Registration> load(const std::string& account,
                                        const std::optional<settings::Config>& config_name,
                                        RegistrationKind kind, const RemoveKey& remove_key);

// An error means the secrets were not saved. False means they were, but the config did not reach
// the disk.
Result<bool> write_active(const registration::Registration& registration);

Result<> park(const std::string& account, const settings::Organization& org);
// With `expected`, secrets of any other registration are not touched.
std::optional<registration::RegistrationSecrets> pop(
    const std::string& account, const settings::Organization& org, RegistrationCacheType slot,
    const std::optional<identifiers::RegistrationId>& expected = {});

// Failures are only logged or ignored, so returning does not prove that everything is gone.
void delete_active(const std::string& account, RegistrationKind kind, const RemoveKey& remove_key);
// Team ids are searched for through the cache, other ids in the system account's active slot.
void delete_by_id(const identifiers::RegistrationId& id, const RemoveKey& remove_key);
void delete_config(const std::string& account);
void forget_key(const registration::RegistrationSecrets& secrets, const RemoveKey& remove_key);

}  // namespace vayl_storage::slots
