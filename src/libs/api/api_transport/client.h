#pragma once

#include <expected>

#include "api_endpoints/request.h"
#include "api_request/request_status.h"
#include "api_transport/envelope.h"
#include "async/task.h"

namespace api_transport {

inline constexpr std::string_view user_agent = "Vayl for macOS";

struct Attempted {
  std::expected<ApiResult, api_request::BackoffError> outcome;
  api_endpoints::Attempt attempt;  // the state for the next attempt
};

// Makes single attempts at requests. Any number of tasks may use it at the same time; it must
// outlive them.
class Client {
 public:
  virtual ~Client() = default;
  virtual async::Task<Attempted> request(api_endpoints::ApiRequest request,
                                         api_endpoints::Attempt attempt) = 0;
  // The next attempts are made on new connections.
  virtual void forget_connections() {}
};

}  // namespace api_transport
