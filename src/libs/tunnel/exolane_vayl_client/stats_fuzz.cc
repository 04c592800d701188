// The edge's answer to a report of statistics. What was read reads the same when it is written
// again.

#include <cstdlib>

#include "exolane_vayl_client/stats.h"

extern "C" int LLVMFuzzerTestOneInput(const char* data, std::size_t size) {
  using exolane_vayl_client::StatsResponse;
  auto response = StatsResponse::from_body({data, size});
  if (!response) return 0;
  if (!json::Value::parse(json::Value(response->extra_fields).to_json())) std::abort();
  auto again = StatsResponse::from_body(record::to_json(*response));
  if (!again || *again != *response || again->extra_fields.size() != 0) std::abort();
  return 0;
}
