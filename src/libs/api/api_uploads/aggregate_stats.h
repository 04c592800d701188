// The statistics of the process, as the device API takes them.

#pragma once

#include <map>

#include "api_endpoints/request.h"
#include "stats/statistic.h"

namespace api_uploads {

// The component is no label here: it stands before the name, as in "api_actor.api_req_avg_ms".
using PayloadLabels = std::map<std::string, std::string>;

struct CounterPayload {
  std::string name;
  PayloadLabels labels;
  std::uint64_t count = 0;
  RECORD(CounterPayload);
};

struct SummaryPayload {
  std::string name;
  PayloadLabels labels;
  double sum = 0;
  std::uint64_t count = 0;
  RECORD(SummaryPayload);
};

struct GaugesPayload {
  std::string name;
  PayloadLabels labels;
  double value = 0;
  RECORD(GaugesPayload);
};

struct StatsPayload {
  std::vector<CounterPayload> counters;
  std::vector<SummaryPayload> summaries;
  std::vector<GaugesPayload> gauges;
  RECORD(StatsPayload);

  static StatsPayload from(const std::vector<stats::Statistic>& statistics);

  // At least one payload; all but the last have `limit` entries, which must not be 0.
  std::vector<StatsPayload> chunk_by_size(std::size_t limit) &&;
};

// One chunk. It aborts a chunk of another batch that is still under way.
struct ReportAggregateStats {
  static constexpr std::string_view name = "report_aggregate_stats";
  using Answer = api_endpoints::Done;

  StatsPayload stats;
  api_session::GuildSessionContext gf_session_ctx;
  uuid::Uuid batch_id;  // not sent

  api_endpoints::RequestTraits traits() const;
  api_endpoints::Endpoint to_endpoint(const api_endpoints::Attempt&) const;
  bool is_equivalent(const ReportAggregateStats& other) const { return batch_id != other.batch_id; }
  static api_endpoints::Read<Answer> read_answer(const json::Value& result);
};

}  // namespace api_uploads
