#pragma once

#include "settings/optional_global_configuration.h"

namespace settings {

// The weakest layer: what holds until somebody sets something else.
OptionalGlobalConfiguration built_in_defaults();

}  // namespace settings
