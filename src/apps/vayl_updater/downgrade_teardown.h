// Versions before 2026.9 must not meet the system extension.

#pragma once

#include <string>

#include "vayl_updater/teardown_session.h"

namespace vayl_updater {

bool needs_teardown(const std::string& target_version);

// Has the app undo what such a version could not handle, and then gives the session. If that fails,
// the app is opened again, and nothing may be installed.
async::Task<error::Result<std::optional<TeardownSession>>> prepare_for_install(
    std::string target_version, supervision::ShutdownHandle* shutdown);

// For an installation that has not brought the target version.
async::Task<> restore_gui(TeardownSession session, supervision::ShutdownHandle* shutdown);

}  // namespace vayl_updater
