// The keys that a Mac's own agents would keep, answered from the kernel.

#pragma once

#include "config_store/store.h"
#include "routing/links.h"
#include "routing/routes.h"

namespace config_store {

// The network at one moment. Every interface but loopback and tunnels is a service, whose id is the
// interface's name.
class LiveKeys {
 public:
  static platform::Result<LiveKeys> collect();

  std::optional<Dictionary> get(std::string_view key) const;
  std::vector<Service> services() const;

  // The service whose DNS keys the resolver follows: the primary one, or any while none is.
  std::optional<std::string> resolving_service() const;
  // The resolvers that the network has given to this service, in the form of resolv.conf.
  std::optional<std::string> given_resolvers(const std::string& service) const;

 private:
  const routing::Link* link_named(std::string_view name) const;
  const routing::Link* primary(bool v6) const;
  std::optional<Dictionary> service_state(const routing::Link& link, std::string_view entity) const;
  std::optional<Dictionary> address_state(const routing::Link& link, bool v6) const;

  std::vector<routing::Link> links_;            // those that are services
  std::vector<routing::Route> default_routes_;  // of each family, the preferred first
};

}  // namespace config_store
