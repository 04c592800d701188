#pragma once

#include <variant>

#include "record/record.h"
#include "users/users.h"

namespace registration {

struct Resolved {
  users::UserId user_id;
};
struct FallBackToActiveUser {};  // the user at the console is asked for when needed
struct System {};                // the registration is the device's

// The owner of a new registration: a user or the device.
struct RegistrationOwner : std::variant<System, Resolved, FallBackToActiveUser> {
  using variant::variant;
  UNION(RegistrationOwner);
};

}  // namespace registration
