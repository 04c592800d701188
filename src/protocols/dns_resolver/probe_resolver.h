#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "dns_resolver/resolver.h"
#include "error/io_error.h"

namespace dns_resolver {

// Asks the servers of the network that the computer is on, over sockets that the caller keeps out
// of the tunnel. Copies share connections and cache.
class ProbeResolver {
 public:
  // Gets each new socket before it sends anything, on any thread. Its failure is that server's.
  using Protect = std::function<platform::Result<>(int socket)>;

  // None without servers.
  static std::optional<ProbeResolver> create(const std::vector<ip::SocketAddress>& servers,
                                             Protect protect);

  // The IPv4 addresses, then the IPv6 addresses. A failure is of the kind `other`, and has the
  // NetError for its cause.
  async::Task<error::IoResult<std::vector<ip::Address>>> lookup(std::string host) const;

 private:
  explicit ProbeResolver(Resolver resolver) : resolver_(std::move(resolver)) {}

  Resolver resolver_;
};

}  // namespace dns_resolver
