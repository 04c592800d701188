#pragma once

#include <optional>

#include "async/task.h"
#include "settings_manager/mdm_config.h"

namespace actor_configuration {

// Finds the managed configuration for which the stored registration was made, if the policy still
// offers it. The settings start with it; with another one the registration would be replaced.
async::Task<std::optional<settings_manager::MdmConfig>> get_org_and_config_for_daemon_startup();

}  // namespace actor_configuration
