/*
 * Describes how the statistics are written and read as JSON, and reads the edge's answer. Members
 * that the description doesn't know end up in extra_fields, which is itself never written.
 */
#include "exolane_vayl_client/stats.h"

#include "error/try.h"
#include "record/describe.h"

namespace exolane_vayl_client {

DESCRIBE_RECORD(StatsFields) {
  record.field("common", common).flattened();
  record.field("pmtu", pmtu);
  record.field("max_rtt_us", max_rtt_us);
  record.field("cwnd", cwnd);
  record.field("delivery_rate", delivery_rate);
  record.field("path_migration_count", path_migration_count);
  record.field("packets_lost_spurious", packets_lost_spurious);
}

DESCRIBE_RECORD(StatsRequest) {
  record.field("schema_version", schema_version);
  record.field("stats", stats);
}

DESCRIBE_RECORD(StatsResponse) {
  record.objects_only();
  record.field("interval", interval);
  record.field("stats", stats).flattened();
  record.leave_out(extra_fields);
}

std::expected<StatsResponse, record::ReadError> StatsResponse::from_body(std::string_view body) {
  // The known names come from writing a default response, so a new field needs no second list. The
  // value is never destroyed, so it can be used even while the program exits.
  static const auto& described =
      *new json::Value(json::Value::parse(record::to_json(StatsResponse())).value());
  StatsResponse response = TRY(record::from_json<StatsResponse>(body));
  // The body is read a second time for the names that the first reading passes over. That one
  // admits only objects, so as_object() has a value.
  json::Value all = TRY(record::from_json<json::Value>(body));
  response.extra_fields = std::move(*all.as_object());
  for (const json::Member& known : *described.as_object()) response.extra_fields.erase(known.key);
  return response;
}

}  // namespace exolane_vayl_client
