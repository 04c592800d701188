// The task that carries out one request: it repeats failed attempts and fetches all pages.

#pragma once

#include "api_transport/client_factory.h"

namespace actor_api {

struct Success {
  api_transport::ApiResult answer;
  std::optional<api_endpoints::NewRegistrationAttemptContext> attempt_context = {};
};

// A failure is Transient when the request could still have succeeded but had no retries left.
using RequestOutcome = std::expected<Success, api_request::BackoffError>;

// Repeats the request as `retries` says, and tells `status` of each attempt that fails.
async::Task<RequestOutcome> execute(api_transport::ApiClientFactory clients,
                                    api_endpoints::ApiRequest request,
                                    api_request::RetryPolicy retries,
                                    api_request::RequestStatus status);

}  // namespace actor_api
