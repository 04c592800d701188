#pragma once

#include "error/error.h"
#include "panic_logger/crash_reporter.h"

namespace vayl_updater {

// Creates the updater's folder and its log, in which every event stands from then on. The guard
// lives as long as the process.
error::Result<panic_logger::CrashReporterGuard> setup_dirs_and_logging();

}  // namespace vayl_updater
