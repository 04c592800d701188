// The secrets of registrations as items of the system's keychain. These functions block.

#pragma once

#include <optional>
#include <string>

#include "secret/secret.h"
#include "settings/organization.h"
#include "vayl_storage/storage_error.h"

namespace vayl_storage {

// The accounts of registrations that are no user's. A user's is the numeric id.
inline constexpr const char* system_account = "VAYLSecret";
inline constexpr const char* pre_login_account = "VAYLSecretPreLogin";

// One of an account's slots: the active one, the one for an organisation's parked registration,
// that of deletions.h, or that of try_keyring().
struct KeyStoreEntry {
  std::optional<settings::Organization> organization = {};
  bool is_for_deletions = false;
  bool is_for_trials = false;

  std::string convert_to_entry_name() const;  // VAYL, VAYL_acme_corp_, VAYL-retired, VAYL-trial
};

Result<secret::Text> get_from_keyring(const KeyStoreEntry& entry, const std::string& account);
Result<> save_to_keyring(const KeyStoreEntry& entry, const std::string& account,
                         const secret::Text& text);
Result<> delete_from_keyring(const KeyStoreEntry& entry, const std::string& account);
// Stores an item of its own and deletes it. A keychain that cannot give a damaged item may still
// store others.
Result<> try_keyring();

}  // namespace vayl_storage
