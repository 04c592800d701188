// What is counted of the traffic with the device API.

#pragma once

#include <chrono>

#include "api_endpoints/request.h"
#include "api_request/request_status.h"
#include "machine/power.h"

namespace actor_api {

struct Finished {
  const api_endpoints::ApiRequest& request;
  bool was_admitted;
  const api_request::ApiRequestError* error;  // null for a success
  const api_request::RequestStatus& status;
  machine::WakeState wake_state;
  std::chrono::milliseconds elapsed;
};

void collect_stats(const Finished& finished);
void count_batched(const api_endpoints::ApiRequest& request, bool succeeded);
void count_persisted(const api_endpoints::ApiRequest& request, bool succeeded);

}  // namespace actor_api
