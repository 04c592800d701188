/*
 * Builds the daemon's log and installs it as the subscriber to events. Standard output and each
 * file get a background writer of their own, whose guard is collected in LogFiles and ends up in
 * the caller's LogGuard. A detached task feeds new filters to the dynamic log. Files that fail to
 * open do not stop the setup.
 */
#include "logger/logger.h"

#include <unistd.h>

#include <cstdlib>

#include "async/spawn.h"
#include "error/io_error.h"
#include "events/log.h"
#include "logger/daemon_log.h"
#include "panic_logger/panic_logger.h"

namespace logger {

namespace {

// Starts the writers of the log files, and keeps why some of the files cannot be written yet.
struct LogFiles {
  std::shared_ptr<BackgroundWriter> begin(std::string path, RollingLimits limits = {},
                                          bool is_private = false) {
    auto [file, opened] = RollingFile::begin(path, limits, is_private);
    // The writer is started even so, with the file that begin() gives back; the error waits here
    // until there is a log to take it.
    if (!opened) failures.emplace_back(std::move(path), opened.error());
    writers.emplace_back(BackgroundWriter::start(std::move(file)));
    return writers.back().writer();
  }

  std::vector<WriterGuard> writers;
  std::vector<std::pair<std::string, error::IoError>> failures;
};

Colour colour_of_standard_output() {
  const char* no_colour = std::getenv("NO_COLOR");
  // Set but empty counts as not set.
  return no_colour && *no_colour ? Colour::no : Colour::yes;
}

// Ends when nobody is left who could send a filter.
async::Task<> get_dynamic_layer(std::shared_ptr<DynamicLog> log,
                                async::Receiver<std::string> filters) {
  while (auto text = co_await filters.receive()) {
    auto filter = Filter::parse(*text);
    // Logged before the change, so the old filter decides whether the dynamic log shows it, and
    // before `filter` is moved away.
    LOG_DEBUG("Setting new filter on dynamic layer")
        .with("new_filter", *text)
        .with("new_env_filter", filter.to_text())
        .with("span_config", text->empty() ? "none" : "new | enter | exit | close");
    log->set_filter(std::move(filter));
  }
}

}  // namespace

error::Result<LogGuard> setup_logger(std::string main_log_path, DaemonLogLayerConfig topics,
                                     DaemonDynamicLayerConfig dynamic, StructuredLogs structured) {
  DaemonLog::Sinks sinks = {.colour = colour_of_standard_output()};
  LogFiles files;
  for (const auto& layer : topics.layers())
    sinks.topics.push_back({layer, files.begin(layer.path, layer.limits, layer.is_private)});
  sinks.standard_output = BackgroundWriter::start(std::make_unique<StreamOutput>(STDOUT_FILENO));
  files.writers.emplace_back(sinks.standard_output);
  sinks.main = files.begin(std::move(main_log_path));
  sinks.dynamic = std::make_shared<DynamicLog>(files.begin(std::move(dynamic.path)));
  sinks.structured = std::make_shared<structlog::StructLogLayer>(std::move(structured.uploader),
                                                                 std::move(structured.os_version));
  sinks.crash_reports = std::make_shared<panic_logger::CrashReportLayer>();

  // Has to come before `sinks` is moved into the DaemonLog, which would leave sinks.dynamic empty.
  async::spawn("dynamic log filter", get_dynamic_layer(sinks.dynamic, std::move(dynamic.filters)))
      .detach();
  if (!events::install_first(std::make_shared<DaemonLog>(std::move(sinks)))) {
    return std::unexpected("failed to set global default subscriber");
  }
  // Not earlier: until the log is installed, it cannot take these messages.
  for (const auto& [path, error] : files.failures)
    LOG_ERROR("A log file cannot be opened").with("path", path).with("error", error);
  return LogGuard{panic_logger::install(), std::move(files.writers)};
}

}  // namespace logger
