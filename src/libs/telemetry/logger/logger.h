// The daemon's log: standard output, the main log, a file for each topic, one whose filter changes
// at run time, crash reports and records for the service.

#pragma once

#include <string>
#include <vector>

#include "async/channel.h"
#include "error/error.h"
#include "logger/background_writer.h"
#include "logger/targeted_log.h"
#include "panic_logger/crash_reporter.h"
#include "structlog/structlog.h"

namespace logger {

struct DaemonDynamicLayerConfig {
  std::string path;
  // Each text replaces the filter; Filter::parse() tells what it can say. None, or an empty one,
  // keeps the log silent.
  async::Receiver<std::string> filters;
};

struct StructuredLogs {
  async::Sender<json::Value> uploader;
  structlog::StructLogLayer::OsVersion os_version;
};

// Kept by main(): what was logged is written when it goes, after a second for each log at most.
struct LogGuard {
  panic_logger::CrashReporterGuard crash_reporter;
  std::vector<WriterGuard> writers;
};

// Called once, by a task, before anything else runs. Fails only if something listens to the events
// already: the device needs the daemon more than a log. If a file cannot be opened, the other logs
// say so.
error::Result<LogGuard> setup_logger(std::string main_log_path, DaemonLogLayerConfig topics,
                                     DaemonDynamicLayerConfig dynamic, StructuredLogs structured);

}  // namespace logger
