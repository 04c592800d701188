/*
 * Looks a host up at one resolver and turns to the system's when that fails.
 */
#include "host_lookup/host_lookup.h"

#include "async/time.h"
#include "product/service_addresses.h"

namespace host_lookup {
namespace {

// Bounds the second lookup alone; the first keeps its own limits.
constexpr std::chrono::seconds system_limit{5};

}  // namespace

dns_resolver::Resolver Resolvers::public_resolver() {
  return dns_resolver::Resolver({.servers = dns_resolver::clear_servers(product::doh_addresses)},
                                {.ip_strategy = dns_resolver::IpStrategy::ipv4_and_ipv6});
}

async::Task<dns_resolver::Result<std::vector<ip::Address>>> lookup(std::string host,
                                                                   Resolvers resolvers) {
  auto found = co_await resolvers.first.lookup_ip(host);
  if (found) co_return found;
  auto known = co_await async::timeout(system_limit, resolvers.system(host, 0));
  // The outer result is the timeout, the inner one the lookup. Either way the caller gets the
  // first resolver's error.
  if (!known || !*known) co_return found;
  std::vector<ip::Address> addresses;
  // The port was just the 0 passed above.
  for (const ip::SocketAddress& address : **known) addresses.push_back(address.address);
  co_return addresses;
}

}  // namespace host_lookup
