// The life of a hardware key on the bus. All go to the actor that keeps the books.

#pragma once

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

// The registration is gone. Its key stays for a while: the service has yet to be told, by a request
// that needs it.
struct RemoveKey {
  static constexpr auto kind = bus::ActorCommand::TpmStorage;
  identifiers::RegistrationId registration_id;
  device_keys::KeyId key_id;
};

// At once. False when some could not be deleted; they are tried again later.
struct DeleteAllTpmKeys {
  static constexpr auto kind = bus::ActorRequest::DeleteAllTpmKeys;
  using Answer = bool;
};

}  // namespace tpm
