#pragma once

#include <string>

#include "async/task.h"
#include "vayl_updater/outcome.h"
#include "vayl_updater/service_context.h"

namespace vayl_updater {

// Installs the package of the request's newest status, and judges by what is installed then whether
// that has succeeded. When this process is asked to end, a running installer still gets to its end;
// what the app has to undo before a downgrade is broken off, and nothing is installed.
async::Task<error::Result<RequestOutcome>> handle_install(
    ServiceContext* context, vayl_db::updater::UpdateRequestRow request);

// Judges the installation of an earlier run, which was killed before it could.
async::Task<error::Result<RequestOutcome>> finish_install(
    ServiceContext* context, vayl_db::updater::UpdateRequestRow request);

// Whether a package of the client is being installed, or was when the power failed.
bool is_being_installed();

// An installer outlives the updater that has started it, and may be an administrator's. Completes
// when none is running any more that installs the client, or after ten minutes.
async::Task<> wait_for_last_installer();

// After a power cut, the package's script still decides which version stays. Completes when it has,
// or after ten minutes.
async::Task<> wait_for_decision();

}  // namespace vayl_updater
