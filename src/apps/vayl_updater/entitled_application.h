#pragma once

#include <optional>

#include "vayl_updater/teardown_session.h"

namespace vayl_updater {

inline constexpr auto gui_executable =
    "/Applications/Quorvane Vayl.app/Contents/MacOS/Quorvane Vayl";

// Runs the installed app, as the console user or else as root, until it has done its part. It knows
// this process by a socket, which is its standard input. What goes wrong is logged. Gives nothing
// when the app was ended before it could say how far it has come.
async::Task<std::optional<UninstallTeardownOutcome>> run_entitled_application(
    TeardownMode mode, std::optional<std::uint32_t> console_user,
    supervision::ShutdownHandle* shutdown);

}  // namespace vayl_updater
