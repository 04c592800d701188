/*
 * Creates one client and repeats the exchange on it until it succeeds, fails for good or runs out
 * of time. Every try is sent as a first attempt, because exchange leaves out the retry decisions
 * of VaylApiClient::request.
 */
#include "api_transport/direct_fetch.h"

#include "api_transport/vayl_api_client.h"
#include "async/time.h"
#include "backoff/backoff.h"
#include "error/try.h"
#include "events/log.h"

namespace api_transport {
namespace {

using namespace std::chrono_literals;

constexpr async::Duration total_limit = 30s;

// Nobody waits here for a rate limit to end.
bool is_transient(const VaylApiError& error) {
  auto* failure = std::get_if<ApiFailure>(&error);
  return failure ? failure->code.is_server_error() : error.is_retryable();
}

}  // namespace

async::Task<std::expected<api_endpoints::VaylRegistrationResponse, VaylApiError>>
fetch_registration_config(api_endpoints::GetRegistrationConfigRequest request) {
  auto client = CO_TRY(co_await VaylApiClient::create(co_await ClientContext::of(request)));
  const async::Instant deadline = async::after(total_limit);
  for (async::Duration base = 2s;; base += base / 2) {
    auto answer = co_await client->exchange(request.to_endpoint({}));
    if (answer)
      co_return CO_TRY(record::from_value<api_endpoints::VaylRegistrationResponse>(answer->result));

    // The base runs 2 s, 3 s, 4.5 s, so the first pause is 1 to 3 s. The limit is checked against
    // the end of the pause, which avoids a sleep with no try after it; an exchange under way is
    // not cut off.
    const async::Duration pause = backoff::random_between(base / 2, base * 3 / 2);
    if (!is_transient(answer.error()) || async::after(pause) > deadline)
      co_return std::unexpected(std::move(answer.error()));
    LOG_ERROR("Request failed, retrying in {}", pause).with("err", answer.error());
    co_await async::sleep(pause);
  }
}

}  // namespace api_transport
