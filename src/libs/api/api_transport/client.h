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
  api_endpoints::Attempt attempt;  // as the next one shall begin
};

// Makes one attempt at a request: one exchange. Any number of tasks may use it at once, and it
// outlives them.
class Client {
 public:
  virtual ~Client() = default;
  virtual async::Task<Attempted> request(api_endpoints::ApiRequest request,
                                         api_endpoints::Attempt attempt) = 0;
  // The next attempts are made on new connections.
  virtual void forget_connections() {}
};

}  // namespace api_transport
