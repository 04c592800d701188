// The registration on the bus. The configuration actor sends the update and answers the request.

#pragma once

#include "bus/names.h"
#include "registration/registration_state.h"

namespace registration {

struct RegistrationChanged {
  static constexpr auto kind = bus::ActorUpdateName::RegistrationChanged;
  RegistrationState state;
};

struct GetRegistrationState {
  static constexpr auto kind = bus::ActorRequest::Config;
  using Answer = RegistrationState;
};

}  // namespace registration
