/*
 * Works out when the registration is to be fetched next, from three times of which `async::never`
 * means that there is no such reason. Events set, hasten or clear these times, and next() combines
 * them anew at each call. Pauses grow because each `backoff::Delays` remembers how often it was
 * asked; replacing it starts again with the shortest.
 */
#include "actor_configuration/fetch_times.h"

namespace actor_configuration {

namespace {

constexpr std::chrono::seconds until_request{10};
constexpr std::chrono::seconds until_first_check{10};
constexpr backoff::Exponential between_retries{
    .min_delay = std::chrono::minutes(1), .max_delay = std::chrono::hours(1), .jitter = true};
constexpr backoff::Exponential between_checks{
    .min_delay = std::chrono::seconds(30), .max_delay = std::chrono::hours(1), .jitter = true};

}  // namespace

FetchTimes::FetchTimes() : retry_pauses_(between_retries), check_pauses_(between_checks) {}

async::Instant FetchTimes::next() const {
  if (check_ == async::never) return std::min(request_, retry_);
  // With a check due in 30 seconds and a retry in 60, the result is 30 while connecting and 60
  // otherwise. Without a retry, a check outside an attempt gives never.
  return std::min(request_, is_connecting_ ? check_ : std::max(check_, retry_));
}

// ---- Requests and retries ----

void FetchTimes::request() {
  // A later request does not move the time, or a steady stream of them would put the fetch off for
  // good.
  if (request_ == async::never) request_ = async::after(until_request);
}

void FetchTimes::retry() { retry_ = async::after(retry_pauses_.next().value()); }

void FetchTimes::end_retries() { retry_pauses_ = backoff::Delays(between_retries); }

void FetchTimes::clear() { request_ = retry_ = async::never; }

void FetchTimes::skip() {
  request_ = async::never;
  if (retry_ != async::never) retry();
}

// ---- Checks ----

void FetchTimes::follow_attempts(bool is_connecting) {
  is_connecting_ = is_connecting;
  if (is_connecting_ && check_ == async::never) check_ = async::after(until_first_check);
}

void FetchTimes::restart_checks() {
  check_ = async::never;
  check_pauses_ = backoff::Delays(between_checks);
  last_was_useless_ = false;
  // If an attempt is still running, the first check is planned anew at once.
  follow_attempts(is_connecting_);
}

void FetchTimes::hasten_check() {
  if (check_ == async::never) return;
  check_ = std::min(check_, async::after(until_first_check));
  check_pauses_ = backoff::Delays(between_checks);
}

void FetchTimes::plan_next_check() {
  if (check_ != async::never) check_ = async::after(check_pauses_.next().value());
}

bool FetchTimes::is_too_soon() const {
  return last_was_useless_ && check_ != async::never && async::now() < check_;
}

}  // namespace actor_configuration
