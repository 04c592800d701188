#pragma once

#include "network_info/network_info.h"

namespace network_info {

// Whether the first primary interface of either family is, say, a machine::WiFi.
template <class Kind>
bool has_primary_of_kind(const NetworkInfo& network) {
  auto begins_with_it = [](const std::vector<Interface>& interfaces) {
    return !interfaces.empty() && std::holds_alternative<Kind>(interfaces.front().kind);
  };
  return begins_with_it(network.v4_ifaces) || begins_with_it(network.v6_ifaces);
}

}  // namespace network_info
