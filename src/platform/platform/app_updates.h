#pragma once

#include <optional>
#include <string>

namespace platform {

// The version of the app that the system offers to install in place of the present one. On Linux
// /var/db/platform/app_update below the root holds it.
std::optional<std::string> offered_app_version();

}  // namespace platform
