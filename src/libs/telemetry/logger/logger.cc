#include "logger/logger.h"

#include <unistd.h>

#include <cstdlib>

#include "async/spawn.h"
#include "error/try.h"
#include "events/log.h"
#include "logger/daemon_log.h"
#include "panic_logger/panic_logger.h"

namespace logger {

namespace {

error::Result<std::shared_ptr<BackgroundWriter>> write_to_file(std::string path,
                                                               RollingLimits limits = {},
                                                               bool is_private = false) {
  auto file = RollingFile::open(path, limits, is_private);
  if (!file) {
    return std::unexpected(
        error::Error(file.error()).context(path).context("to create rolling file appender"));
  }
  return BackgroundWriter::start(*std::move(file));
}

Colour colour_of_standard_output() {
  const char* no_colour = std::getenv("NO_COLOR");
  return no_colour && *no_colour ? Colour::no : Colour::yes;
}

// Ends when nobody is left who could send a filter.
async::Task<> get_dynamic_layer(std::shared_ptr<DynamicLog> log,
                                async::Receiver<std::string> filters) {
  while (auto text = co_await filters.receive()) {
    auto filter = Filter::parse(*text);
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
  std::vector<WriterGuard> writers;
  for (const auto& layer : topics.layers()) {
    auto writer = TRY(write_to_file(layer.path, layer.limits, layer.is_private));
    writers.emplace_back(writer);
    sinks.topics.push_back({layer, std::move(writer)});
  }
  sinks.standard_output = BackgroundWriter::start(std::make_unique<StreamOutput>(STDOUT_FILENO));
  writers.emplace_back(sinks.standard_output);
  sinks.main = TRY(write_to_file(std::move(main_log_path)));
  writers.emplace_back(sinks.main);
  auto dynamic_writer = TRY(write_to_file(std::move(dynamic.path)));
  writers.emplace_back(dynamic_writer);
  sinks.dynamic = std::make_shared<DynamicLog>(std::move(dynamic_writer));
  sinks.structured = std::make_shared<structlog::StructLogLayer>(std::move(structured.uploader),
                                                                 std::move(structured.os_version));
  sinks.crash_reports = std::make_shared<panic_logger::CrashReportLayer>();

  async::spawn("dynamic log filter", get_dynamic_layer(sinks.dynamic, std::move(dynamic.filters)))
      .detach();
  if (!events::install_first(std::make_shared<DaemonLog>(std::move(sinks)))) {
    return std::unexpected("failed to set global default subscriber");
  }
  return LogGuard{panic_logger::install(), std::move(writers)};
}

}  // namespace logger
