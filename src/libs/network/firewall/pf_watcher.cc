/*
 * Makes sure that the packet filter runs. One overload opens a handle and passes it to the other,
 * which asks for the state, starts the filter if it is off, and turns a failed step into an error
 * with the filter's own text. A flag shared by the whole process carries the last finding from
 * check to check.
 */
#include "firewall/pf_watcher.h"

#include <atomic>

#include "events/log.h"
#include "text/enum_table.h"
#include "text/quote.h"

namespace firewall {

namespace {

using enum FirewallWatcherError::Kind;

std::atomic<bool> already_reported = false;

void firewall_unreachable(std::string_view message) {
  if (!already_reported) LOG_ERROR_TO("sentry-message", "debug_unreachable: '{}'", message);
}

auto failure(FirewallWatcherError::Kind kind, const packet_filter::Error& cause) {
  return std::unexpected(FirewallWatcherError{kind, cause.text});
}

}  // namespace

std::string FirewallWatcherError::to_text() const {
  constexpr text::EnumTable<Kind> names{
      {"NoHandleToPf", "UnableToDetermineIfPfIsEnabled", "UnableToEnablePf"}};
  return std::string(names[kind]) + "(" + text::quoted(detail) + ")";
}

std::expected<void, FirewallWatcherError> ensure_firewall_enabled() {
  auto filter = packet_filter::open();
  if (!filter) return failure(NoHandleToPf, filter.error());
  return ensure_firewall_enabled(**filter);
}

std::expected<void, FirewallWatcherError> ensure_firewall_enabled(packet_filter::Control& filter) {
  auto running = filter.is_running();
  if (!running) return failure(UnableToDetermineIfPfIsEnabled, running.error());
  if (!*running) {
    firewall_unreachable("pf is disabled");
    if (auto started = filter.start(); !started) {
      firewall_unreachable("critical: pf cannot be re-enabled");
      return failure(UnableToEnablePf, started.error());
    }
  }
  // The reading from before the start. While starts succeed, the findings off, off, on, off are
  // reported at the first and the fourth.
  already_reported = !*running;
  return {};
}

}  // namespace firewall
