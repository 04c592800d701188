#pragma once

#include "api_transport/client.h"

namespace api_transport {

// Talks to an organisation's access layer, each time on a connection of its own. The service token
// goes to that host only: a redirect to any other origin is followed without it.
class VaylAccessClient final : public Client {
 public:
  async::Task<Attempted> request(api_endpoints::ApiRequest request,
                                 api_endpoints::Attempt attempt) override;
};

}  // namespace api_transport
