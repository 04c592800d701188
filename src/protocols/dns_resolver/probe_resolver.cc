/*
 * Wraps a resolver for a given list of servers and presents its failures as I/O errors. `create`
 * sets the resolver up with plain DNS servers and, if wanted, a callback for new sockets; `lookup`
 * passes a host name on and converts the result.
 */
#include "dns_resolver/probe_resolver.h"

namespace dns_resolver {
namespace {

using Addresses = std::vector<ip::Address>;

async::Task<error::IoResult<Addresses>> with_io_error(async::Task<Result<Addresses>> lookup) {
  auto found = co_await std::move(lookup);
  // Even a timeout gets the kind `other`; the details are in the `NetError` inside.
  if (!found) co_return std::unexpected(error::IoError(error::IoKind::other, found.error()));
  co_return *std::move(found);
}

}  // namespace

std::optional<ProbeResolver> ProbeResolver::create(const std::vector<ip::SocketAddress>& servers,
                                                   Protect protect) {
  if (servers.empty()) return std::nullopt;
  ResolverConfig config;
  // Only the address is given, so each server has the defaults: UDP, with negative answers taken
  // as final.
  for (const ip::SocketAddress& address : servers) config.servers.push_back({address});
  ConnectionSettings sockets;
  // An empty `protect` must not be wrapped: the lambda would make the setting look present, and
  // calling it would throw `std::bad_function_call`.
  if (protect)
    sockets.protect = [protect = std::move(protect)](int socket, auto&) { return protect(socket); };
  return ProbeResolver(
      Resolver(std::move(config),
               {.timeout = std::chrono::seconds(5), .ip_strategy = IpStrategy::ipv4_and_ipv6},
               standard_provider(std::move(sockets))));
}

async::Task<error::IoResult<Addresses>> ProbeResolver::lookup(std::string host) const {
  return with_io_error(resolver_.lookup_ip(std::move(host)));
}

}  // namespace dns_resolver
