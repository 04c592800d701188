// The log whose filter changes while the daemon runs: for support, which looks for a fault.

#pragma once

#include <atomic>
#include <memory>
#include <shared_mutex>

#include "events/subscriber.h"
#include "logger/background_writer.h"
#include "logger/filter.h"

namespace logger {

// Takes what its filter admits, and while that is not empty also lines for the spans that open, are
// entered, left and closed. Used by any thread.
class DynamicLog {
 public:
  explicit DynamicLog(std::shared_ptr<BackgroundWriter> writer) : writer_(std::move(writer)) {}

  void set_filter(Filter filter);

  events::Interest interest(const events::CallSite& site) const;
  bool wants(const events::CallSite& site, const events::OpenSpan* span) const;
  void write(const events::Event& event);
  void write_span(std::string_view what, const events::OpenSpan& span);
  void flush() { writer_->flush(); }

 private:
  const std::shared_ptr<BackgroundWriter> writer_;
  std::atomic<bool> silent_ = true;  // spares everybody the lock
  mutable std::shared_mutex mutex_;
  Filter filter_;
};

}  // namespace logger
