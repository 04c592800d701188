/*
 * Keeps the history of one request: its errors in order and its rate limiting. Copies of a
 * RequestStatus point to the same State, so what one records the others see, and each access takes
 * the State's mutex. Getters return values rather than references, so nothing guarded is read
 * outside the lock.
 */
#include "api_request/request_status.h"

#include <algorithm>
#include <limits>
#include <mutex>

#include "record/describe.h"

namespace api_request {

DESCRIBE_RECORD(Permanent) { record.field("error", error); }

DESCRIBE_RECORD(Transient) {
  record.field("error", error);
  record.field("retry_after", retry_after);
}

DESCRIBE_UNION(BackoffError) {
  choice.variant<Permanent>("Permanent");
  choice.variant<Transient>("Transient");
}

// The return type is spelled out because the lambda would otherwise return a copy, and the
// reference would dangle. The result lives as long as this object.
const ApiRequestError& BackoffError::error() const {
  return std::visit([](const auto& failure) -> const ApiRequestError& { return failure.error; },
                    *this);
}

DESCRIBE_RECORD(RateLimitStatus) {
  record.field("is_rate_limited", is_rate_limited);
  record.field("active_until", active_until);
  record.field("num_times_rate_limited", num_times_rate_limited);
}

struct RequestStatus::State {
  mutable std::mutex mutex;  // guards the others
  RateLimitStatus rate_limit;
  std::vector<BackoffError> errors;
};

RequestStatus::RequestStatus() : state_(std::make_shared<State>()) {}

void RequestStatus::record_error(BackoffError error) {
  std::lock_guard lock(state_->mutex);
  state_->errors.push_back(std::move(error));
}

// Without a time, the request counts as limited with no known end, and an earlier time is dropped.
void RequestStatus::set_rate_limited(std::optional<timing::WallTime> until) {
  std::lock_guard lock(state_->mutex);
  RateLimitStatus& status = state_->rate_limit;
  status.is_rate_limited = true;
  status.active_until = until;
  // A count that began again at 0 would let the request go on for ever.
  if (status.num_times_rate_limited < std::numeric_limits<std::uint8_t>::max()) {
    ++status.num_times_rate_limited;
  }
}

// Leaves the count alone, since the retry policy measures all refusals of the request.
void RequestStatus::clear_rate_limit() {
  std::lock_guard lock(state_->mutex);
  state_->rate_limit.is_rate_limited = false;
  state_->rate_limit.active_until.reset();
}

RateLimitStatus RequestStatus::rate_limit_status() const {
  std::lock_guard lock(state_->mutex);
  return state_->rate_limit;
}

std::vector<BackoffError> RequestStatus::error_history() const {
  std::lock_guard lock(state_->mutex);
  return state_->errors;
}

std::size_t RequestStatus::num_times_retried() const {
  std::lock_guard lock(state_->mutex);
  const auto& errors = state_->errors;
  // A request that failed for good at once was not retried.
  bool is_final = errors.size() == 1 && std::holds_alternative<Permanent>(errors.front());
  // One Permanent gives 0, one Transient 1, and a Permanent followed by a Transient 2.
  return is_final ? 0 : errors.size();
}

// Counts Timeout only; a ChannelTimeout is another alternative and is left out.
std::size_t RequestStatus::num_times_timed_out() const {
  std::lock_guard lock(state_->mutex);
  return static_cast<std::size_t>(
      std::ranges::count_if(state_->errors, [](const BackoffError& failure) {
        return std::holds_alternative<Timeout>(failure.error());
      }));
}

// Takes no lock itself: both getters do, and std::mutex must not be locked twice by one thread.
// The two halves may thus stem from slightly different moments.
std::string RequestStatus::to_debug() const {
  return "RequestStatus { rate_limit_status: " + record::to_debug(rate_limit_status()) +
         ", error_history: " + record::to_debug(error_history()) + " }";
}

}  // namespace api_request
