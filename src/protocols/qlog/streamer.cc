/*
 * Passes events on to a sink between a successful start and destruction. ready_ is the gate:
 * start_log() sets it, write_event() checks it before the filter, and the destructor finishes the
 * log only if it is set.
 */
#include "qlog/streamer.h"

namespace qlog {

QlogStreamer::QlogStreamer(Opt<std::string> title, Opt<std::string> description, Instant start_time,
                           TraceSeq trace, Importance level, TimePrecision precision,
                           std::unique_ptr<QlogSink> sink)
    : header_{.title = std::move(title),
              .description = std::move(description),
              .trace = std::move(trace)},
      start_time_(start_time),
      sink_(std::move(sink)),
      level_(level),
      precision_(precision) {}

QlogStreamer::~QlogStreamer() {
  if (ready_) std::ignore = sink_->finish_log();
}

Result QlogStreamer::start_log() {
  if (ready_) return std::unexpected(Error{Error::Skipped});
  Result started = sink_->start_log(header_);
  // After a failure ready_ stays false, so the start can be tried again.
  ready_ = started.has_value();
  return started;
}

Result QlogStreamer::write_event(const Event& event, json::Layout layout) {
  if (!ready_) return std::unexpected(Error{Error::NotReady});
  if (!should_log(event.data.type())) return std::unexpected(Error{Error::Skipped});
  return sink_->add_event(event, layout);
}

double QlogStreamer::time_of(Instant instant) const {
  using std::chrono::floor, std::chrono::milliseconds, std::chrono::microseconds;
  // Clamped first, so an instant before the start gives 0 and not a negative time.
  const auto since = std::max(instant - start_time_, Instant::duration::zero());
  if (precision_ == TimePrecision::milliseconds)
    return static_cast<double>(floor<milliseconds>(since).count());
  // 2,345,678 ns are floored to 2345 us, which gives 2.345.
  if (precision_ == TimePrecision::microseconds)
    return static_cast<double>(floor<microseconds>(since).count()) / 1e3;
  return static_cast<double>(since.count()) / 1e6;
}

}  // namespace qlog
