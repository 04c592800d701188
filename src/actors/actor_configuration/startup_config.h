#pragma once

#include <optional>

#include "async/task.h"
#include "settings_manager/mdm_config.h"

namespace actor_configuration {

// The managed configuration that the stored registration was made for, if the policy still offers
// it. The settings begin with that one, or the registration would seem not to fit them.
async::Task<std::optional<settings_manager::MdmConfig>> get_org_and_config_for_daemon_startup();

}  // namespace actor_configuration
