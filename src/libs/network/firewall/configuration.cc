/*
 * Names the firewall's enums and resets its configuration between connections.
 */
#include "firewall/configuration.h"

namespace firewall {

std::string_view to_text(CatchAllPolicy policy) {
  return policy == CatchAllPolicy::Deny ? "Deny" : "Ignore";
}

std::string_view to_text(Protocol protocol) { return protocol == Protocol::Tcp ? "Tcp" : "Udp"; }

// Members not named here fall back to their defaults, including any added later.
void FirewallConfiguration::reset_overrides() {
  *this = {.api_ips = std::move(api_ips),
           .customer_managed_endpoints = std::move(customer_managed_endpoints)};
}

}  // namespace firewall
