// The part of a teardown that only the signed app can do.

#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "async/task.h"
#include "error/error.h"
#include "supervision/shutdown.h"

namespace vayl_updater {

enum class TeardownMode : std::uint8_t { uninstall, downgrade };

// The number is the exit status of an uninstall.
enum class UninstallTeardownOutcome : std::uint8_t {
  SafeToProceed,
  ExplicitFailure,  // the Mac is in its former state
  Indeterminate,    // nobody knows which state it is in
};
std::string_view to_text(UninstallTeardownOutcome outcome);

struct TeardownSession {
  std::optional<std::uint32_t> console_user;
  bool gui_was_running = false;
  UninstallTeardownOutcome outcome{};
  bool is_disturbed = false;  // by the console user, while the app cannot do its part as root
};

// Ends the app, and has its executable do its part: for the console user, and as root if there is
// none, or if somebody ends it. While somebody is logged in, this waits until no other program
// changes the VPN configuration, for 30 seconds.
async::Task<error::Result<TeardownSession>> run_entitled_teardown(
    TeardownMode mode, supervision::ShutdownHandle* shutdown);

// Opens the app again if the session has ended it.
async::Task<error::Result<>> restore_pinned_gui(TeardownSession session,
                                                supervision::ShutdownHandle* shutdown);

}  // namespace vayl_updater
