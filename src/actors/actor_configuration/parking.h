#pragma once

#include "actor_configuration/state.h"

namespace actor_configuration {

// A registration is parked while the user has chosen the configuration of another organisation: its
// secrets wait in the keychain, where each organisation has one slot.

// Moves the secrets from the store's active slot into the organisation's slot. False when that
// failed, so that the next active registration would overwrite them.
Task<bool> park(vayl_storage::RegistrationStorage storage, SharedRegistration registration);
// Whether a registration is parked in the slot of this one's organisation.
Task<bool> is_slot_taken(vayl_storage::RegistrationStorage storage,
                         SharedRegistration registration);
// Clears the slot of the organisation whose registration is active now.
Task<> clear_slot(vayl_storage::RegistrationStorage storage, SharedRegistration active);

}  // namespace actor_configuration
