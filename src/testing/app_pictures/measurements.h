#pragma once

#include "ipc_manager/calls.h"

namespace app_pictures {

// Has the daemon tell what the diagnostics page shows: a tunnel, a busy computer, tests of an
// administrator and a finished speed test.
void add_measurements(ipc_manager::DaemonCalls& calls);

}  // namespace app_pictures
