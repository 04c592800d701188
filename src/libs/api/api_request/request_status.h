#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "api_request/api_request_error.h"
#include "record/record.h"
#include "timing/date_time.h"

namespace api_request {

struct Permanent {
  ApiRequestError error;
  RECORD(Permanent);
};
struct Transient {
  ApiRequestError error;
  std::optional<std::chrono::nanoseconds> retry_after;  // when the service said so
  RECORD(Transient);
};

// How one attempt failed: permanently, or so that a retry makes sense.
struct BackoffError : std::variant<Permanent, Transient> {
  using variant::variant;
  UNION(BackoffError);

  const ApiRequestError& error() const;
};

struct RateLimitStatus {
  bool is_rate_limited = false;
  std::optional<timing::WallTime> active_until;
  std::uint8_t num_times_rate_limited = 0;
  RECORD(RateLimitStatus);
};

// The progress of one request's attempts. The API actor writes it, and any thread may read it.
// Copies share one status.
class RequestStatus {
 public:
  RequestStatus();

  void record_error(BackoffError error);
  void set_rate_limited(std::optional<timing::WallTime> until);
  void clear_rate_limit();  // the count stays

  RateLimitStatus rate_limit_status() const;
  bool is_rate_limited() const { return rate_limit_status().is_rate_limited; }
  std::optional<timing::WallTime> rate_limited_until() const {
    return rate_limit_status().active_until;
  }
  std::uint8_t num_times_rate_limited() const { return rate_limit_status().num_times_rate_limited; }

  std::vector<BackoffError> error_history() const;  // oldest first
  std::size_t num_times_retried() const;
  std::size_t num_times_timed_out() const;

  std::string to_debug() const;

 private:
  struct State;
  std::shared_ptr<State> state_;
};

}  // namespace api_request
