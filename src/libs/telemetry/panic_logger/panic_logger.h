// Crash reporting for a whole process.

#pragma once

#include "panic_logger/crash_reporter.h"

namespace panic_logger {

// One function for each kind of process. Call it after the log's subscriber is installed, and keep
// the guard as long as the process lives.
CrashReporterGuard install();  // the daemon
CrashReporterGuard install_for_updater();
CrashReporterGuard install_for_packet_tunnel();
CrashReporterGuard install_for_app();  // its windows

}  // namespace panic_logger
