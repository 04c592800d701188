// Bus messages about the life of a hardware key, for the actor that keeps the table of keys.

#pragma once

#include <vector>

#include "bus/names.h"
#include "device_keys/key_id.h"
#include "identifiers/identifiers.h"

namespace tpm {

// A new key, which is deleted after a while unless a registration claims it.
struct AddOrphanedKey {
  static constexpr auto kind = bus::ActorCommand::TpmStorage;
  device_keys::KeyId key_id;
};

// The key belongs to this registration from now on.
struct UpgradeTpmKey {
  static constexpr auto kind = bus::ActorRequest::UpgradeTpmKey;
  using Answer = void;
  identifiers::RegistrationId registration_id;
  device_keys::KeyId key_id;
};

// The registration was deleted. Its key is kept for a while, because the request that tells the
// service is authenticated with it.
struct RemoveKey {
  static constexpr auto kind = bus::ActorCommand::TpmStorage;
  identifiers::RegistrationId registration_id;
  device_keys::KeyId key_id;
};

// Deletes those of these keys that are in the table, immediately. False when some could not be
// deleted; those are retried later.
struct DeleteTpmKeys {
  static constexpr auto kind = bus::ActorRequest::DeleteAllTpmKeys;
  using Answer = bool;
  std::vector<device_keys::KeyId> keys;
};

}  // namespace tpm
