// Resolves a client's target on this computer, for connections whose name the edge does not
// resolve.

#pragma once

#include <optional>
#include <span>
#include <vector>

#include "async/task.h"
#include "error/io_error.h"
#include "forward_proxy/authority.h"

namespace forward_proxy {

// The first address of the name, IPv6 before IPv4. Asks the system's resolvers as they are now, or
// the service's over HTTPS if there are none. Fails as "host unreachable".
async::Task<error::IoResult<Authority>> resolve_on_device(Authority target);

// A network with DNS64 makes up addresses that lead nowhere at the edge. It gives itself away by
// its answers for "ipv4only.arpa" (RFC 7050).
class Dns64 {
 public:
  explicit Dns64(std::span<const ip::SocketAddress> probe_answers);

  const std::optional<ip::Address>& prefix() const { return prefix_; }
  // Returns the addresses without the synthesised ones, IPv6 first.
  std::vector<ip::Address> usable(std::vector<ip::Address> addresses) const;

 private:
  std::optional<ip::Address> prefix_;  // the whole answer
};

}  // namespace forward_proxy
