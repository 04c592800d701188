// Trace spans: timed operations that refer to each other across processes, with the tags and log
// records that were added on the way. Not to be confused with the spans of the log.

#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "timing/date_time.h"

namespace qz_tracing {

// The context that is passed from span to span, in the format of Jaeger.
struct SpanContextState {
  std::array<std::uint64_t, 2> trace_id = {};  // the upper half first
  std::uint64_t span_id = 0;
  bool sampled = false;
  bool debug = false;
  std::vector<std::pair<std::string, std::string>> baggage;
};

struct SpanReference {
  enum class Kind : std::uint8_t { child_of, follows_from };
  Kind kind = Kind::child_of;
  SpanContextState context;
};

struct LogRecord {
  std::vector<std::pair<std::string, std::string>> fields;  // by name
  timing::WallTime time;
};

class LogBuilder {
 public:
  LogBuilder& field(std::string_view name, std::string_view value);
  LogBuilder& time(timing::WallTime time);

  // The last of several fields with the same name counts. Returns nothing without fields.
  std::optional<LogRecord> finish() &&;

 private:
  std::vector<std::pair<std::string, std::string>> fields_;
  std::optional<timing::WallTime> time_;
};

struct FinishedSpan {
  std::string operation_name;
  timing::WallTime start_time;
  timing::WallTime finish_time;
  std::vector<SpanReference> references;
  std::vector<std::pair<std::string, std::string>> tags;
  std::vector<LogRecord> logs;
  SpanContextState context;
};

// Takes the spans that end, on the threads where they do.
class SpanConsumer {
 public:
  virtual ~SpanConsumer() = default;
  virtual void consume_span(FinishedSpan span) = 0;
};

// Ends when it goes. One that is not sampled is inactive: it records nothing and costs nothing.
class Span {
 public:
  Span() = default;  // inactive
  Span(FinishedSpan begun, std::shared_ptr<SpanConsumer> consumer);
  Span(Span&&) noexcept = default;
  Span& operator=(Span&& other) noexcept;
  ~Span();

  // Null for an inactive span.
  const SpanContextState* context() const { return active_ ? &active_->span.context : nullptr; }

  void set_tag(std::string_view name, std::string_view value);
  void set_finish_time(timing::WallTime time);

  // Adds the record that `fill` makes; an inactive span does not call it.
  //   span.log([&](auto& log) { log.field("sendrel-client:warn", message); });
  void log(const std::function<void(LogBuilder&)>& fill);

 private:
  struct Active {
    FinishedSpan span;
    std::optional<timing::WallTime> finish_time;
    std::shared_ptr<SpanConsumer> consumer;
  };
  std::unique_ptr<Active> active_;
};

}  // namespace qz_tracing
