/*
 * Builds the header values of a trace: the role, the event schemas and the clock that event times
 * refer to.
 */
#include "qlog/trace.h"

#include <fmt/format.h>

namespace qlog {
namespace {

// RFC 3339, with all nine digits of a fraction or none.
std::string wall_clock_text(timing::WallTime time) {
  auto seconds = std::chrono::floor<std::chrono::seconds>(time);
  std::string text = timing::DateTime(seconds).to_text();
  // The fraction goes before the last character, the Z: 09Z with 120 ms becomes 09.120000000Z.
  // Rounding down keeps the difference from being negative, even before 1970.
  if (time != seconds)
    text.insert(text.size() - 1, fmt::format(".{:09}", (time - seconds).count()));
  return text;
}

}  // namespace

ReferenceTime ReferenceTime::new_monotonic(Opt<timing::WallTime> wall_clock) {
  // Without a wall clock, transform() passes the absence on and wall_clock_time stays empty.
  return {"monotonic", "unknown", wall_clock.transform(wall_clock_text)};
}

TraceSeq TraceSeq::of_connection(std::string title, std::string description, VantagePointType role,
                                 timing::WallTime wall_clock) {
  return {.title = std::move(title),
          .description = std::move(description),
          .common_fields = CommonFields{.reference_time = ReferenceTime::new_monotonic(wall_clock)},
          .vantage_point = VantagePoint{.type = role},
          .event_schemas = {"urn:ietf:params:qlog:events:quic-12",
                            "urn:ietf:params:qlog:events:http3-12"}};
}

}  // namespace qlog
