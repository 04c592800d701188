/*
 * Adds a log record to the running task's span, or does nothing when the task has none.
 */
#include "qz_tracing/current_span.h"

namespace qz_tracing {

void log_to_current_span(const std::function<void(LogBuilder&)>& fill) {
  const auto* current = current_span.get();
  if (!current) return;
  // The lock is held while `fill` runs, so `fill` must not log to the current span itself: the
  // mutex is not recursive.
  std::lock_guard lock((*current)->mutex);
  (*current)->span.log(fill);
}

}  // namespace qz_tracing
