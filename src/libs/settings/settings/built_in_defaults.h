#pragma once

#include "settings/optional_global_configuration.h"

namespace settings {

// The lowest layer: the values of all settings that no other layer sets.
OptionalGlobalConfiguration built_in_defaults();

}  // namespace settings
