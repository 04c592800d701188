#pragma once

#include <memory>
#include <string>
#include <vector>

#include "async/task.h"
#include "dns_resolver/config.h"
#include "dns_resolver/connection.h"
#include "dns_resolver/lookup.h"
#include "dns_resolver/net_error.h"
#include "dns_resolver/server_pool.h"

namespace dns_resolver {

// A stub resolver: answers from its hosts table, from its cache, or by asking servers that recurse.
// It follows aliases and validates no DNSSEC.
//
//   Resolver resolver({.servers = https_servers(addresses, "dns.example")},
//                     {.retries = 0, .ip_strategy = IpStrategy::ipv4_and_ipv6},
//                     standard_provider({.tls = tls_config}));
//   auto found = co_await resolver.lookup_ip("api.example.");
//
// Making one cannot fail and opens nothing. Copies share cache and connections, which end with the
// last copy and the last lookup. Any tasks may use it at once; dropping a lookup cancels it.
class Resolver {
 public:
  explicit Resolver(ResolverConfig config, const ResolverOptions& options = {},
                    const std::shared_ptr<ConnectionProvider>& provider = standard_provider());

  // A name that is not fully qualified is also tried with the search list.
  async::Task<Result<Lookup>> lookup(dns::Name name, dns::RecordType type) const;
  // At least one address. An address as text is its own answer.
  async::Task<Result<std::vector<ip::Address>>> lookup_ip(std::string host) const;
  // At least one name.
  async::Task<Result<std::vector<dns::Name>>> reverse_lookup(ip::Address address) const;

  // The next lookup of this fully qualified name asks a server.
  void forget(const dns::Name& name, dns::RecordType type) const;
  // For messages that go to the same servers as they are, past the cache.
  const ServerPool& servers() const;

 private:
  class Core;
  std::shared_ptr<Core> core_;
};

}  // namespace dns_resolver
