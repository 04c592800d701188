#pragma once

#include <string>
#include <vector>

#include "async/lookup.h"
#include "async/task.h"
#include "dns_resolver/resolver.h"

namespace host_lookup {

// Where diagnostics look hosts up: at the public resolver, which answers also while the Mac's own
// names are in trouble, and then at the system's.
//
// A policy may lead the public resolver's addresses past the tunnel, where the packet filter
// refuses them. The system's resolver still answers then, and it alone knows an organisation's own
// names.
struct Resolvers {
  dns_resolver::Resolver first = public_resolver();
  async::HostLookup system = async::lookup_host;

  static dns_resolver::Resolver public_resolver();
};

// At least one address, or the failure of the first resolver.
async::Task<dns_resolver::Result<std::vector<ip::Address>>> lookup(std::string host,
                                                                   Resolvers resolvers);

}  // namespace host_lookup
