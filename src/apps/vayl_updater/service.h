#pragma once

#include "async/task.h"
#include "error/error.h"
#include "supervision/shutdown.h"
#include "vayl_updater/outcome.h"

namespace vayl_updater {

// Handles the daemon's requests for an update, one at a time, until this process is to end or has
// installed another version.
async::Task<error::Result<ExitReason>> run_service(supervision::ShutdownHandle* shutdown);

}  // namespace vayl_updater
