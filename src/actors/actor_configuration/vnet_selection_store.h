#pragma once

#include "async/task.h"
#include "error/error.h"
#include "identifiers/identifiers.h"

namespace actor_configuration {

// The virtual network that the user has chosen, for each registration, in the database.
struct VnetSelectionStore {
  using Choice = std::optional<identifiers::VirtualNetworkId>;

  // A selection that cannot be read is logged and treated as missing.
  static async::Task<Choice> get(identifiers::RegistrationId registration);
  static async::Task<error::Result<>> set(identifiers::RegistrationId registration, Choice choice);
};

}  // namespace actor_configuration
