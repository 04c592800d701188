#pragma once

#include "registration/registration.h"
#include "registration/registration_state.h"

namespace registration {

// The state of a device whose registration has this number as its id.
inline RegistrationState registered(std::uint8_t number) {
  auto made = std::make_shared<Registration>();
  made->secrets.registration_id = identifiers::GuildRegistrationId{{{number}}};
  return Registered{made};
}

}  // namespace registration
