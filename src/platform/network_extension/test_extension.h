// For tests: an extension in the app's bundle below the current root, and a hand on the system.

#pragma once

#include "network_extension/system_state.h"

namespace network_extension {

// A signed script of the shell, whose short version is "1." and the build.
void install_test_extension(const std::string& identifier, const std::string& build,
                            const std::string& script = "");

void change_system(const std::function<void(SystemState&)>& change);

}  // namespace network_extension
