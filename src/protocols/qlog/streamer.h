#pragma once

#include <chrono>
#include <memory>

#include "qlog/sink.h"

namespace qlog {

using Instant = std::chrono::time_point<std::chrono::steady_clock, std::chrono::nanoseconds>;

enum class TimePrecision : u8 { milliseconds, microseconds, nanoseconds };

// Makes the trace of one connection: stamps its events, filters them and hands them to the sink.
// Used by one thread at a time. Events are refused until start_log() has succeeded, and from then
// on dropping it finishes the log. A sink that fails loses that event and gets the next.
class QlogStreamer {
 public:
  QlogStreamer(Opt<std::string> title, Opt<std::string> description, Instant start_time,
               TraceSeq trace, Importance level, TimePrecision precision,
               std::unique_ptr<QlogSink> sink);
  QlogStreamer(QlogStreamer&&) = delete;
  ~QlogStreamer();

  Result start_log();

  // To be asked before the data of an event is built.
  bool should_log(EventType type) const {
    return importance_of(type) <= level_ && sink_->should_log(type);
  }

  Result add_event_data_with_instant(EventData data, Instant instant) {
    return write_event({.time = time_of(instant), .data = data});
  }
  Result write_event(const Event& event, json::Layout layout = json::Layout::compact);

  // Milliseconds since the start, cut to the precision; 0 for what lies before it.
  double time_of(Instant instant) const;

 private:
  QlogSeq header_;
  Instant start_time_;
  std::unique_ptr<QlogSink> sink_;
  Importance level_;
  TimePrecision precision_;
  bool ready_ = false;
};

}  // namespace qlog
