// The hardware keys that the daemon has made. One that is no longer needed is marked with the time,
// in Unix seconds, and deleted later. Changing no row is no failure.

#pragma once

#include "device_keys/key_id.h"
#include "identifiers/identifiers.h"
#include "vayl_db/connection.h"

namespace vayl_db::tpm_keys {

struct TpmKeyRow {
  device_keys::KeyId key_id;
  std::optional<identifiers::RegistrationId> registration_id;
  std::optional<std::int64_t> removed_time;

  bool operator==(const TpmKeyRow&) const = default;
};

error::Result<> insert_if_absent(Connection& database, const TpmKeyRow& row);
error::Result<> insert_or_update(Connection& database, const TpmKeyRow& row);

// Marks the key only if it belongs to this registration and is not marked yet.
error::Result<> mark_removed(Connection& database, const identifiers::RegistrationId& registration,
                             const device_keys::KeyId& key, std::int64_t time);
error::Result<> delete_key(Connection& database, const device_keys::KeyId& key);

// The keys that were marked at or before `cutoff`.
error::Result<std::vector<TpmKeyRow>> list_expired(Connection& database, std::int64_t cutoff);
error::Result<std::vector<TpmKeyRow>> list_all(Connection& database);

}  // namespace vayl_db::tpm_keys
