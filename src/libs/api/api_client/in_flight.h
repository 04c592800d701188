#pragma once

#include <string>
#include <vector>

#include "api_endpoints/request.h"
#include "api_request/request_status.h"
#include "async/time.h"
#include "bus/names.h"
#include "machine/power.h"
#include "uuid/identifier.h"

namespace api_client {

struct InFlightRequest {
  uuid::Uuid request_id;
  api_endpoints::ApiRequest request;
  api_request::RequestStatus request_status;  // shared with the running request
  timing::WallTime spawn_time;
  async::Instant began;  // spawn_time on the clock that nobody can set
  machine::WakeState spawn_wake_state;
};

// The requests that have begun and not yet ended, for support.
struct InFlightRequests {
  std::vector<InFlightRequest> requests;

  std::string to_text() const;  // a table, the oldest first
};

struct GetInFlightRequests {
  static constexpr auto kind = bus::ActorRequest::GetInFlightApiRequests;
  using Answer = InFlightRequests;
};

}  // namespace api_client
