/*
 * Sends log events either to the breadcrumbs or, for the target "sentry-message", to capture(),
 * which adds the breadcrumbs and writes a crash event. report_panic() logs the panic and then
 * takes the same way through capture(). Breadcrumbs, guard count and source belong to the whole
 * process. Breadcrumbs are gathered without a guard too, but capture() writes nothing until there
 * is one.
 */
#include "panic_logger/crash_reporter.h"

#include <fmt/format.h>

#include <algorithm>
#include <atomic>
#include <iterator>

#include "events/log.h"
#include "panic_logger/breadcrumbs.h"
#include "panic_logger/sentry_event.h"

namespace panic_logger {

namespace {

constinit std::atomic<int> guards = 0;
constinit std::atomic<EventSource> source_of_process = EventSource::Daemon;

// Lives on for what is logged while the process ends.
Breadcrumbs& breadcrumbs() {
  static auto& latest = *new Breadcrumbs;
  return latest;
}

void capture(json::Object event) {
  if (guards == 0) return;
  // The event itself is not among them, as on_event() passes an event to one side or the other.
  event["breadcrumbs"] = json::Object{{"values", breadcrumbs().to_json()}};
  auto on_disk = SentryEventDiskFormat::from_event(std::move(event), source_of_process);
  if (auto written = write_event_to_disk(on_disk); !written) {
    // "no-filter" keeps this error from becoming a breadcrumb or another crash event.
    LOG_ERROR_TO("no-filter", "Failed to serialize sentry event")
        .with("err", written.error())
        .with("disk_fmt", on_disk);
  }
}

// A frame gives "   0: function" and, if its file is known, an indented "at file:line" below.
// Without a function name the address stands in.
std::string to_text(const std::vector<platform::StackFrame>& frames) {
  std::string text;
  for (int number = 0; const auto& frame : frames) {
    fmt::format_to(std::back_inserter(text), "{:4}: {}\n", number++,
                   frame.function.empty() ? fmt::format("{:#x}", frame.address) : frame.function);
    if (!frame.file.empty()) {
      fmt::format_to(std::back_inserter(text), "             at {}:{}\n", frame.file, frame.line);
    }
  }
  return text;
}

}  // namespace

CrashReporterGuard::CrashReporterGuard(EventSource source) {
  // Set before the count goes up, so that a capture which sees the first guard also sees its
  // source.
  source_of_process = source;
  ++guards;
}

CrashReporterGuard::~CrashReporterGuard() {
  // A guard that was moved from no longer holds, so each setup is counted down once.
  if (holds_) --guards;
}

CrashReporterGuard setup_crash_reporting(EventSource source) { return CrashReporterGuard(source); }

events::Interest CrashReportLayer::interest(const events::CallSite& site) {
  return site.level >= events::Level::debug && site.target() != "no-filter"
             ? events::Interest::always
             : events::Interest::never;
}

void CrashReportLayer::on_event(const events::Event& event) {
  auto target = event.site.target();
  if (event.site.level == events::Level::trace || target == "no-filter") return;
  if (target == "sentry-message") {
    capture(message_event(event));
  } else {
    breadcrumbs().add(event);
  }
}

void report_panic(const std::string& description, const platform::Backtrace& backtrace) {
  auto frames = platform::describe(backtrace);
  // The first frame that is_ours() accepts gives the place; if there is none, file and line stay
  // unset.
  auto place = std::ranges::find_if(frames, is_ours);
  std::optional<std::string> file;
  std::optional<int> line;
  if (place != frames.end()) file = place->file, line = place->line;
  LOG_ERROR_TO("no-filter", "{}", description)
      .with("panic.file", file)
      .with("panic.line", line)
      .with("backtrace", to_text(frames));
  // Comes after the log line, which is therefore there even when no crash event can be written.
  capture(panic_event(description, frames));
}

}  // namespace panic_logger
