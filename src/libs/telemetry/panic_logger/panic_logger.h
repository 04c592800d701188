// Crash reporting for a whole process.

#pragma once

#include "panic_logger/crash_reporter.h"

namespace panic_logger {

// Each sets it up for its kind of process. Called once the log's subscriber is installed; the guard
// lives as long as the process.
CrashReporterGuard install();  // the daemon
CrashReporterGuard install_for_updater();
CrashReporterGuard install_for_packet_tunnel();
CrashReporterGuard install_for_app();  // its windows

}  // namespace panic_logger
