// Turns panics and marked log events into crash events on disk.

#pragma once

#include <string>
#include <utility>

#include "events/subscriber.h"
#include "panic_logger/crash_event.h"
#include "platform/backtrace.h"

namespace panic_logger {

// Crash events are written while one lives.
class [[nodiscard]] CrashReporterGuard {
 public:
  explicit CrashReporterGuard(EventSource source);
  CrashReporterGuard(CrashReporterGuard&& other) noexcept
      : holds_(std::exchange(other.holds_, false)) {}
  CrashReporterGuard& operator=(CrashReporterGuard&&) = delete;
  ~CrashReporterGuard();

 private:
  bool holds_ = true;
};

CrashReporterGuard setup_crash_reporting(EventSource source);

// Events of the target "sentry-message" become crash events. All others but those of "no-filter",
// under which this code itself logs, are remembered and go with the next crash event.
class CrashReportLayer final : public events::Subscriber {
 public:
  events::Interest interest(const events::CallSite& site) override;
  void on_event(const events::Event& event) override;
};

// Logs a panic and writes its crash event. Blocks.
void report_panic(const std::string& description, const platform::Backtrace& backtrace);

}  // namespace panic_logger
