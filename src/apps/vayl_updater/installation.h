#pragma once

#include <string>

#include "async/task.h"
#include "vayl_updater/outcome.h"
#include "vayl_updater/surroundings.h"

namespace vayl_updater {

// Of the app, as its bundle says. Blocks.
error::Result<std::string> read_installed_version();

// Exists while a package is being installed, for the daemon to see. One that is left after a crash
// is removed by the next start.
std::string installation_lock_path();

// Installs the package of the request's newest status, and judges by what is installed then whether
// that has succeeded. Goes on to its end also when this process is asked to end.
async::Task<error::Result<RequestOutcome>> handle_install(
    Surroundings* surroundings, vayl_db::updater::UpdateRequestRow request);

// Judges it for a run that has not lived to do so.
async::Task<error::Result<RequestOutcome>> finish_install(
    Surroundings* surroundings, vayl_db::updater::UpdateRequestRow request);

}  // namespace vayl_updater
