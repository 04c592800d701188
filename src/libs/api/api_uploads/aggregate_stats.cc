/*
 * Sorts the process's statistics by kind into the three lists of a payload, cuts that payload into
 * chunks of limited size, and posts a chunk as the body of one request. The component of a
 * statistic moves from its labels into its name on the way. The order of the entries within each
 * list is kept from the input to the chunks. The record descriptions fix the JSON keys, so
 * changing a name there changes what the API receives.
 */
#include "api_uploads/aggregate_stats.h"

#include <algorithm>

#include "api_endpoints/wording.h"
#include "record/describe.h"

namespace api_uploads {

using namespace api_endpoints;

namespace {

// The first "component" label wins. A statistic "sent" with component "api" becomes "api.sent";
// without that label it becomes "<unknown>.sent".
std::string payload_name_from_stat(const stats::Statistic& statistic) {
  auto component = std::ranges::find(statistic.labels(), "component", &stats::Label::key);
  return (component == statistic.labels().end() ? "<unknown>" : component->value) + "." +
         statistic.name();
}

// A key that occurs twice keeps its last value, because each assignment overwrites the one before:
// a=1, a=2 gives a=2.
PayloadLabels convert_labels(const std::vector<stats::Label>& labels) {
  PayloadLabels converted;
  for (const auto& [key, value] : labels) {
    if (key != "component") converted[key] = value;
  }
  return converted;
}

}  // namespace

DESCRIBE_RECORD(CounterPayload) {
  record.field("name", name);
  record.field("labels", labels);
  record.field("count", count);
}

DESCRIBE_RECORD(SummaryPayload) {
  record.field("name", name);
  record.field("labels", labels);
  record.field("sum", sum);
  record.field("count", count);
}

DESCRIBE_RECORD(GaugesPayload) {
  record.field("name", name);
  record.field("labels", labels);
  record.field("value", value);
}

DESCRIBE_RECORD(StatsPayload) {
  record.field("counters", counters);
  record.field("summaries", summaries);
  record.field("gauges", gauges);
}

StatsPayload StatsPayload::from(const std::vector<stats::Statistic>& statistics) {
  StatsPayload payload;
  for (const auto& statistic : statistics) {
    const std::string name = payload_name_from_stat(statistic);
    const PayloadLabels labels = convert_labels(statistic.labels());
    if (auto* counter = std::get_if<stats::CounterStat>(&statistic)) {
      payload.counters.push_back({name, labels, counter->value});
    } else if (auto* histogram = std::get_if<stats::HistogramStat>(&statistic)) {
      payload.summaries.push_back({name, labels, histogram->sum, histogram->count});
    } else {
      // std::get throws if the statistic is not a gauge, so a further kind of statistic needs its
      // own branch above.
      payload.gauges.push_back({name, labels, std::get<stats::GaugeStat>(statistic).value});
    }
  }
  return payload;
}

// Moves the entries out of this payload, hence the && qualifier: the caller has to give the
// payload up.
std::vector<StatsPayload> StatsPayload::chunk_by_size(std::size_t limit) && {
  // Starting with one chunk makes an empty payload yield one empty chunk instead of none.
  std::vector<StatsPayload> chunks(1);
  std::size_t placed = 0;
  auto distribute = [&](auto list) {
    for (auto& entry : this->*list) {
      // `placed` counts across all three lists, so a chunk may mix kinds. With a limit of 25,
      // entries 0 to 24 give 1 chunk and entry 25 gives 25 / 25 + 1 = 2. The count only grows, so
      // resize never drops a chunk.
      chunks.resize(placed++ / limit + 1);
      (chunks.back().*list).push_back(std::move(entry));
    }
  };
  distribute(&StatsPayload::counters);
  distribute(&StatsPayload::summaries);
  distribute(&StatsPayload::gauges);
  return chunks;
}

RequestTraits ReportAggregateStats::traits() const {
  return {.session_ctx = gf_session_ctx,
          .expect_registration_mismatch = true,
          .config = {.retry_policy = Critical(), .conflict_policy = ConflictPolicy::AbortExisting}};
}

Endpoint ReportAggregateStats::to_endpoint(const Attempt&) const {
  return {.method = Method::post(),
          .path = path_of("v1/accounts/{account}/reg/{reg}/metrics", gf_session_ctx),
          .body = record_body(stats)};
}

Read<Done> ReportAggregateStats::read_answer(const json::Value& result) {
  return read_null(result, "unit struct ReportAggregateStatsResponse");
}

}  // namespace api_uploads
