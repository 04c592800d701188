/*
 * Decides whether a request was refused for its rate more often than its retry policy allows.
 */
#include "api_request/request_config.h"

#include "api_request/request_status.h"

namespace api_request {
namespace {

struct RateLimitAttempts {
  std::uint8_t operator()(const NoRetry&) const { return 0; }
  std::uint8_t operator()(const BestEffort&) const { return 1; }
  std::uint8_t operator()(const Standard&) const { return 1; }
  std::uint8_t operator()(const Critical&) const { return 5; }
  std::uint8_t operator()(const Custom& custom) const { return custom.max_rate_limit_attempts; }
};

}  // namespace

RetryPolicy::RateLimitBudget RetryPolicy::max_rate_limit_attempts_reached(
    const RequestStatus& status) const {
  const std::uint8_t maximum = std::visit(RateLimitAttempts(), *this);
  // Strictly less: with a maximum of 1, the first refusal is allowed and the second reaches the
  // limit.
  return {.reached = maximum < status.num_times_rate_limited(), .maximum = maximum};
}

// Moves the whole configuration into the result, so it is called on a temporary or a moved object,
// which is not to be used afterwards.
RequestConfig RequestConfig::with_initial_page_query(std::optional<PageQuery> query) && {
  page_query = std::move(query);
  return std::move(*this);
}

}  // namespace api_request
