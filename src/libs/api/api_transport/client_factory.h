#pragma once

#include <functional>
#include <memory>

#include "api_transport/client.h"

namespace api_transport {

// Gives the client that fits a request, to any task.
using ApiClientFactory =
    std::function<async::Task<std::expected<std::shared_ptr<Client>, api_request::ApiRequestError>>(
        api_endpoints::ApiRequest)>;

// The real clients. Making one may open a key in the hardware, so the ten that were used last are
// kept with their connections; copies of the factory share them.
ApiClientFactory default_client_factory();

}  // namespace api_transport
