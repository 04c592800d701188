// The header of a trace.

#pragma once

#include <string>
#include <vector>

#include "qlog/values.h"
#include "timing/date_time.h"

namespace qlog {

enum class VantagePointType : u8 { client, server, network, unknown };
enum class TimeFormat : u8 { relative_to_epoch, relative_to_previous_event };

struct VantagePoint {
  Opt<std::string> name;
  VantagePointType type{};
  Opt<VantagePointType> flow;
};

// The moment from which the times of events count.
struct ReferenceTime {
  static ReferenceTime new_monotonic(Opt<timing::WallTime> wall_clock);

  std::string clock_type;
  std::string epoch;
  Opt<std::string> wall_clock_time;
};

struct CommonFields {
  Opt<std::string> tuple;
  Opt<std::string> group_id;
  Opt<std::vector<std::string>> protocol_types;
  ReferenceTime reference_time;
  Opt<TimeFormat> time_format;
};

struct TraceSeq {
  // The trace of one end of a connection with HTTP/3, begun at `wall_clock`.
  static TraceSeq of_connection(std::string title, std::string description, VantagePointType role,
                                timing::WallTime wall_clock);

  Opt<std::string> title;
  Opt<std::string> description;
  Opt<CommonFields> common_fields;
  Opt<VantagePoint> vantage_point;
  std::vector<std::string> event_schemas;
};

struct QlogSeq {
  std::string file_schema = "urn:ietf:params:qlog:file:sequential";
  std::string serialization_format = "JSON-SEQ";
  Opt<std::string> title;
  Opt<std::string> description;
  TraceSeq trace;
};

}  // namespace qlog
