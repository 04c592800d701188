#pragma once

#include "async/task.h"
#include "error/error.h"

namespace launchd {

// Runs the extension of whichever VPN configuration is started or armed, one at a time, and keeps
// its status true (network_extension/README.md has the table). Ends only when it cannot watch the
// system's state; dropping it ends the extension.
async::Task<error::Error> run_tunnels();

}  // namespace launchd
