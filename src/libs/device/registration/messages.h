// The registration on the bus. The configuration actor sends the update and answers the request.

#pragma once

#include "bus/names.h"
#include "machine/package_update.h"
#include "registration/registration_state.h"

namespace registration {

struct RegistrationChanged {
  static constexpr auto kind = bus::ActorUpdateName::RegistrationChanged;
  RegistrationState state;
};

// From the managed-deployment actor. The registration stays as it is while an update is installed.
struct PackageUpdateStateChanged {
  static constexpr auto kind = bus::ActorUpdateName::PackageUpdateStateChanged;
  machine::PackageUpdateState state;
};

struct GetRegistrationState {
  static constexpr auto kind = bus::ActorRequest::Config;
  using Answer = RegistrationState;
};

}  // namespace registration
