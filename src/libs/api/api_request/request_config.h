// How a request to the device API is sent and repeated.

#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <variant>

#include "api_request/pages.h"
#include "backoff/backoff.h"

namespace api_request {

class RequestStatus;

struct NoRetry {};
struct BestEffort {};
struct Standard {};
struct Critical {};  // sent even while its endpoint limits the rate
struct Custom {
  backoff::BackoffPolicy backoff;
  std::uint8_t max_rate_limit_attempts = 0;
};

// How a failed request is repeated. The API actor knows the pauses of the named policies.
struct RetryPolicy : std::variant<NoRetry, BestEffort, Standard, Critical, Custom> {
  using variant::variant;

  struct RateLimitBudget {
    bool reached = false;  // the request was refused for its rate more often than it may be
    std::uint8_t maximum = 0;
  };
  RateLimitBudget max_rate_limit_attempts_reached(const RequestStatus& status) const;
};

// What happens when an equivalent request is under way.
enum class ConflictPolicy : std::uint8_t {
  Permissive,        // both run
  Restrictive,       // the new one is refused
  AbortExisting,     // the old one is aborted
  FirstSuccessWins,  // both run until one succeeds
  Coalesce,          // the new one gets the answer to the old one
};

// Keeps a request that cannot be sent now for a later attempt.
struct PersistencePolicy {
  std::optional<std::chrono::nanoseconds> expiry;  // one day when not set, and never longer
  bool batch = false;                              // it absorbs newer requests of its kind
};

// How a kind of request wants to be sent.
struct RequestConfig {
  std::optional<PageQuery> page_query;  // the first page, for listings
  RetryPolicy retry_policy;
  std::optional<std::chrono::nanoseconds> timeout;  // the one of all requests when not set
  std::optional<PersistencePolicy> persistence;
  // False for what must not be done twice: a request that may have arrived is not sent again then.
  bool repeats_unanswered = true;
  bool log_request = false;
  bool log_response = false;
  ConflictPolicy conflict_policy = ConflictPolicy::Permissive;

  RequestConfig with_initial_page_query(std::optional<PageQuery> query) &&;
};

}  // namespace api_request
