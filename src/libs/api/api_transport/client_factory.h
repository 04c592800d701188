#pragma once

#include <functional>
#include <memory>

#include "api_transport/client.h"

namespace api_transport {

// Any task may call both functions.
struct ApiClientFactory {
  using Made = std::expected<std::shared_ptr<Client>, api_request::ApiRequestError>;

  // Returns the client for a request.
  std::function<async::Task<Made>(api_endpoints::ApiRequest)> client_for;
  // Makes all clients drop their idle connections.
  std::function<void()> forget_connections = [] {};
};

// The real clients. Making one may open a key in the hardware, so the ten that were used last are
// kept with their connections; copies of the factory share them.
ApiClientFactory default_client_factory();

}  // namespace api_transport
