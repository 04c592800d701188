/*
 * Puts a replaceable filter before a background writer: threads that log share the mutex,
 * set_filter() takes it alone, and silent_ answers without it while the filter is empty.
 */
#include "logger/dynamic_log.h"

#include <mutex>

#include "logger/line.h"

namespace logger {

void DynamicLog::set_filter(Filter filter) {
  {
    std::unique_lock lock(mutex_);
    filter_ = std::move(filter);
    silent_ = filter_.empty();
  }
  // Called after the lock is released, because interest() takes the same mutex.
  events::refresh();
}

events::Interest DynamicLog::interest(const events::CallSite& site) const {
  if (silent_) return events::Interest::never;
  std::shared_lock lock(mutex_);
  return filter_.interest(site);
}

bool DynamicLog::wants(const events::CallSite& site, const events::OpenSpan* span) const {
  if (silent_.load(std::memory_order_relaxed)) return false;
  std::shared_lock lock(mutex_);
  return filter_.wants(site, span);
}

void DynamicLog::write(const events::Event& event) {
  if (wants(event.site, event.span)) writer_->write(TextLine(event).text());
}

void DynamicLog::write_span(std::string_view what, const events::OpenSpan& span) {
  // The temporaries live until the statement ends, so write() gets a valid view.
  if (wants(span.site, &span)) writer_->write(TextLine(SpanEvent(what, span).event()).text());
}

}  // namespace logger
