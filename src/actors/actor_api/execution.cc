/*
 * Carries out one request from the check for a token to the final answer. execute() gets a client
 * and hands over to an Execution, which fetches either one answer or a series of pages. Each page
 * goes through execute_with_retries(), which repeats attempt_once() until it succeeds, fails for
 * good or has no pauses left. Two things outlive an attempt: attempt_, which each attempt hands on
 * to the next, and status_, through which the actor sees errors and rate limits while the task
 * still runs.
 */
#include "actor_api/execution.h"

#include <algorithm>

#include "async/time.h"
#include "events/log.h"

namespace actor_api {
namespace {

using namespace std::chrono_literals;
using namespace api_request;
using api_endpoints::ApiRequest;
using async::Task;

struct Pauses {
  using Policy = backoff::BackoffPolicy;

  // Zero times means that no pause is granted, so the first failure is final and the delay is not
  // used.
  Policy operator()(const NoRetry&) const { return backoff::Constant{.delay = 1s, .max_times = 0}; }
  Policy operator()(const BestEffort&) const {
    return backoff::Constant{.delay = 2s, .max_times = 1};
  }
  Policy operator()(const Standard&) const { return growing(60s, 30s); }
  Policy operator()(const Critical&) const { return growing(120s, 600s); }
  Policy operator()(const Custom& custom) const { return custom.backoff; }

  // By these numbers the pauses are 2s, 3s, 4.5s, 6.75s and 10.125s, 26.375s together. The next,
  // about 15.2s, would exceed the 30s of Standard, which therefore never gets near its longest
  // pause. Critical does reach its 120s.
  static Policy growing(backoff::Duration longest, backoff::Duration together) {
    return backoff::Exponential{
        .min_delay = 2s, .factor = 1.5, .max_delay = longest, .total_delay = together};
  }
};

class Execution {
 public:
  Execution(std::shared_ptr<api_transport::Client> client, ApiRequest request, RetryPolicy retries,
            RequestStatus status)
      : client_(std::move(client)),
        request_(std::move(request)),
        retries_(std::move(retries)),
        status_(std::move(status)) {}

  Task<RequestOutcome> execute_with_retries();
  Task<RequestOutcome> paginate(PageQuery query);

 private:
  Task<RequestOutcome> attempt_once();
  BackoffError note_failure(BackoffError failure);

  std::shared_ptr<api_transport::Client> client_;
  ApiRequest request_;
  RetryPolicy retries_;
  RequestStatus status_;
  api_endpoints::Attempt attempt_;
};

Task<RequestOutcome> Execution::attempt_once() {
  // A request that cannot even be prepared is not tried again.
  if (auto prepared = request_.prepare_request_attempt(attempt_); !prepared)
    co_return std::unexpected(Permanent{prepared.error()});
  auto [outcome, next] = co_await client_->request(request_, attempt_);
  // Taken over before the outcome is looked at, so that a retry starts from what a failed attempt
  // has left.
  attempt_ = std::move(next);
  if (!outcome) co_return std::unexpected(std::move(outcome.error()));
  co_return Success{std::move(*outcome), attempt_.new_registration};
}

// Records the failure, and returns it as it counts: after too many rate limits it is permanent.
BackoffError Execution::note_failure(BackoffError failure) {
  status_.record_error(failure);
  if (!std::holds_alternative<RateLimited>(failure.error())) {
    // Any other failure shows that the limit no longer holds, and lets the actor admit requests to
    // this endpoint again.
    status_.clear_rate_limit();
    return failure;
  }
  std::optional<timing::WallTime> until;
  if (auto* passing = std::get_if<Transient>(&failure); passing && passing->retry_after)
    until = async::wall_now() + *passing->retry_after;
  status_.set_rate_limited(until);
  LOG_DEBUG("Request rate limited")
      .with("num_times_rate_limited", status_.num_times_rate_limited());

  // Asks the policy of the request's kind, not retries_, so a kept request that runs without
  // retries has the same budget. As a permanent failure, a spent budget also prevents the request
  // from being kept.
  auto budget = request_.config().retry_policy.max_rate_limit_attempts_reached(status_);
  if (budget.reached) return Permanent{MaxRateLimitAttemptsReached{budget.maximum}};
  return failure;
}

Task<RequestOutcome> Execution::execute_with_retries() {
  // Built anew on each call, so each page has its full set of retries.
  backoff::Delays delays = std::visit(Pauses(), retries_).build();
  for (;;) {
    RequestOutcome outcome = co_await attempt_once();
    if (outcome) {
      status_.clear_rate_limit();
      co_return outcome;
    }
    BackoffError failure = note_failure(std::move(outcome.error()));
    auto* passing = std::get_if<Transient>(&failure);
    // A pause is drawn even if the service names its own, so that those retries use up the policy
    // too. If the policy grants 2s and the service asks for 10s, the task sleeps 10s, and the 2s
    // is spent.
    const auto own_pause = passing ? delays.next() : std::nullopt;
    // A failure that ran out of pauses stays Transient, which is what allows it to be kept.
    if (!own_pause) co_return std::unexpected(std::move(failure));

    const auto pause = passing->retry_after.value_or(*own_pause);
    LOG_ERROR("Request failed, retrying in {}", pause).with("err", passing->error);
    co_await async::sleep(pause);
  }
}

Task<RequestOutcome> Execution::paginate(PageQuery query) {
  auto* most = std::get_if<MaxItems>(&query.strategy);
  // Without a maximum, one page's worth of items is wanted.
  const std::uint64_t wanted = most ? most->count : query.per_page;
  json::Array items;
  for (;;) {
    attempt_.page_query = query;
    // If a page fails for good, the whole request fails, and the items gathered so far are not
    // returned.
    auto [result, page] = CO_TRY(co_await execute_with_retries()).answer;
    json::Array* found = result.as_array();
    if (!found) co_return std::unexpected(Permanent{ExpectedArrayResponse{std::move(result)}});

    // The first page has no name.
    PageId position = query.page_id.value_or(PageId{.per_page = query.per_page});
    for (; position.index < found->size() && items.size() < wanted; ++position.index)
      items.push_back(std::move((*found)[position.index]));
    // The page holds more than was wanted, so the answer names the place to go on from. With pages
    // of 3 and 5 items wanted, the second page gives 2, and the position returned is index 2 on
    // that page.
    if (position.index < found->size())
      co_return Success{{std::move(items), PageResponseInfo{query.per_page, position}}};

    // A service may name a next page for ever.
    const bool goes_on =
        page && page->page_id && !found->empty() && page->page_id->page != position.page;
    // Here the page is used up, so the service's own page information already points to the right
    // place.
    if (!goes_on || items.size() == wanted) co_return Success{{std::move(items), std::move(page)}};
    query.page_id = page->page_id;
  }
}

}  // namespace

Task<RequestOutcome> execute(api_transport::ApiClientFactory clients, ApiRequest request,
                             RetryPolicy retries, RequestStatus status) {
  // Checked before a client is fetched, so a request that lacks its token causes no traffic.
  const auto& method = request.traits().auth_method;
  if (method &&
      !request.session_ctx().auth_token(method == api_endpoints::AuthMethod::ExpandedToken))
    co_return std::unexpected(Permanent{ApiTokenRequired()});
  auto client = co_await clients.client_for(request);
  if (!client) co_return std::unexpected(Permanent{std::move(client.error())});

  // The request is copied, not moved, because its configuration is read again below.
  Execution execution(std::move(*client), request, std::move(retries), std::move(status));
  if (auto first_page = request.config().page_query)
    co_return co_await execution.paginate(*first_page);
  co_return co_await execution.execute_with_retries();
}

}  // namespace actor_api
