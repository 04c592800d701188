#pragma once

#include "registration/registration_state.h"
#include "vayl_ipc/status.h"

namespace vayl_ipc {

// The status for a request that needs a registration, in a state without one.
inline IpcStatus::Code why_unregistered(const registration::RegistrationState& state) {
  return state.is_loading() ? IpcStatus::StorageError : IpcStatus::MissingRegistration;
}

}  // namespace vayl_ipc
