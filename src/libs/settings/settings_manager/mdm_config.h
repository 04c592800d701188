#pragma once

#include <utility>
#include <vector>

#include "settings/config.h"
#include "settings/organization.h"

namespace settings_manager {

// A configuration that the managed policy file offers.
using MdmConfig = std::pair<settings::Config, settings::Organization>;
using MdmConfigs = std::vector<MdmConfig>;

}  // namespace settings_manager
