// The trace span of the running task, for code that adds to whatever span its caller began.

#pragma once

#include <functional>
#include <memory>
#include <mutex>

#include "async/inherited.h"
#include "qz_tracing/span.h"

namespace qz_tracing {

struct SharedSpan {
  std::mutex mutex;  // tasks that the task started have the same span
  Span span;
};

//   auto scope = qz_tracing::current_span.set(span);
inline const async::Inherited<std::shared_ptr<SharedSpan>> current_span;

// Span::log() of the current span, if there is one.
void log_to_current_span(const std::function<void(LogBuilder&)>& fill);

}  // namespace qz_tracing
