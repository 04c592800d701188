/*
 * Renders the running requests as a text table for support, one row per request, from a sorted
 * copy of the list.
 */
#include "api_client/in_flight.h"

#include <fmt/format.h>

#include <algorithm>

#include "table_printer/table.h"

namespace api_client {
namespace {

// A past limit is still told: count 3 gives "No (was rate limited 3 times)" when none is active,
// and "Yes" with "Count: 3" on a second line when one is active without a known end.
std::string rate_limit_text(const api_request::RateLimitStatus& limit) {
  const unsigned count = limit.num_times_rate_limited;
  if (!limit.is_rate_limited)
    return count == 0 ? "No" : fmt::format("No (was rate limited {} times)", count);
  if (!limit.active_until) return fmt::format("Yes\nCount: {}", count);
  return fmt::format("Yes (until: {})\nCount: {}", timing::DateTime(*limit.active_until).to_text(),
                     count);
}

table_printer::Row row_of(const InFlightRequest& entry) {
  // Measured from `began`, not `spawn_time`, so setting the system clock does not distort it.
  // Parts of a millisecond are cut off.
  const auto elapsed =
      std::chrono::duration_cast<std::chrono::milliseconds>(async::now() - entry.began);
  std::vector<std::string> errors;
  for (const auto& failure : entry.request_status.error_history())
    errors.push_back("• " + failure.error().to_text());
  return {
      fmt::format("{} ({}ms)", timing::DateTime(entry.spawn_time).to_text(), elapsed.count()),
      entry.request_id.to_text(),
      std::string(entry.request.name()),
      rate_limit_text(entry.request_status.rate_limit_status()),
      errors.empty() ? "No errors" : table_printer::newline_separated(errors),
  };
}

}  // namespace

std::string InFlightRequests::to_text() const {
  if (requests.empty()) return "No in-flight requests";
  auto sorted = requests;
  // Requests that began at the same instant keep their order in the list.
  std::ranges::stable_sort(sorted, {}, &InFlightRequest::began);
  std::vector<table_printer::Row> rows;
  for (const InFlightRequest& entry : sorted) rows.push_back(row_of(entry));
  const table_printer::Row headers = {"Spawn Time (Duration)", "ID", "Request", "Rate Limited?",
                                      "Error History"};
  return fmt::format("\nIn-flight API requests ({} total):\n{}", requests.size(),
                     table_printer::draw(headers, rows, false));
}

}  // namespace api_client
