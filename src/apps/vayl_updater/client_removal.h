#pragma once

#include "async/task.h"
#include "error/error.h"

namespace vayl_updater {

// Ends the updater, and waits for an installation that it or an administrator has begun: that would
// bring the client back.
async::Task<> end_updates();

// Removes all that the installer, the daemon and the app have left on this Mac. Every step is
// tried; the error names those that have failed, which standard error has been told too. While the
// system's own network settings cannot be restored, the programs and the data stay.
async::Task<error::Result<>> remove_client();

}  // namespace vayl_updater
