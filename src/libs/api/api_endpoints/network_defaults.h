#pragma once

#include "api_endpoints/request.h"
#include "settings/network_defaults.h"

namespace api_endpoints {

// The networks that stay outside the tunnel on every device, and those of the system's own probe
// for captive portals. Needs no registration.
struct DefaultNetworkSettingsRequest {
  static constexpr std::string_view name = "default_network_settings";
  using Answer = settings::NetworkDefaults;

  ApiEndpoint api_endpoint = ApiEndpoint::Consumer;

  RequestTraits traits() const;
  Endpoint to_endpoint(const Attempt&) const;
  static Read<Answer> read_answer(const json::Value& result);
};

// The defaults until the API has answered.
settings::NetworkDefaults initial_network_defaults();

}  // namespace api_endpoints
