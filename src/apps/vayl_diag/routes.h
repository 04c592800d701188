#pragma once

#include <string>
#include <vector>

#include "async/task.h"
#include "host_lookup/host_lookup.h"
#include "ip/address.h"
#include "settings/split_tunnel.h"
#include "vayl_stats/vayl_stats.h"

namespace vayl_diag {

// Destinations that matter to the client, of which the archive tells how packets get there.
struct KeyRoutes {
  struct Address {
    std::string label;
    ip::Address address;
  };
  struct Host {
    std::string label;
    std::string name;
  };

  KeyRoutes();  // the service's resolvers

  // One address of each network, and the hosts without a wildcard.
  void add(const settings::SplitConfig& split_tunnel);

  std::vector<Address> addresses;
  std::vector<Host> hosts;
};

// "route.txt": a section for each destination, in their order.
async::Task<std::string> generate_route_info(KeyRoutes routes,
                                             host_lookup::Resolvers resolvers = {});

}  // namespace vayl_diag
