#pragma once

#include "vayl_updater/teardown_session.h"

namespace vayl_updater {

// Removes the client from the Mac, if the app answers that it is safe to proceed. Otherwise the app
// is opened again and all stays as it was.
async::Task<UninstallTeardownOutcome> run_uninstall_teardown(supervision::ShutdownHandle* shutdown);

}  // namespace vayl_updater
