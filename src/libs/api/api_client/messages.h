// The API actor on the bus. Requests to the device API are sent through api_client.h.

#pragma once

#include "api_endpoints/request.h"
#include "async/oneshot.h"
#include "bus/names.h"
#include "uuid/identifier.h"

namespace api_client {

// Details about the request that a result belongs to.
struct ResponseContext {
  uuid::Uuid request_id = {};  // nil when the actor has not answered
  std::optional<api_session::MaybeSessionContext> session_ctx = {};  // not set when it was refused
  std::optional<api_request::PageResponseInfo> page_response_info = {};
  std::optional<api_endpoints::NewRegistrationAttemptContext> attempt_context = {};
};

struct ApiActorResponse {
  std::expected<api_endpoints::AnyAnswer, api_request::ApiRequestError> result;
  ResponseContext context = {};
};

// Answered once. The reply is dropped instead when the actor ends, and when a request that was kept
// for later expires, is pushed out, or goes into a newer one.
struct ApiActorCommand {
  static constexpr auto kind = bus::ActorCommand::Api;
  api_endpoints::ApiRequest request;
  async::OneshotSender<ApiActorResponse> reply;
};

// Waits for running requests, and aborts those that still run after `grace`. The answer is the
// number of aborted requests. Fails while another such request waits.
struct CancelInFlightRequests {
  static constexpr auto kind = bus::ActorRequest::CancelInFlightRequests;
  using Answer = std::size_t;
  std::chrono::nanoseconds grace{};
};

}  // namespace api_client
