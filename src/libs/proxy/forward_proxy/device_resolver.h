// Resolves a client's target on this computer, for connections whose name the edge does not
// resolve.

#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

#include "async/lookup.h"
#include "async/task.h"
#include "async/time.h"
#include "async/watch.h"
#include "error/io_error.h"
#include "forward_proxy/authority.h"

namespace forward_proxy {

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

// Asks the network whether it has DNS64. All who want to know share the answer for half a minute:
// some resolvers never give one, and each question holds a thread of the process for as long.
// Any thread may use it.
class Dns64Probe {
 public:
  explicit Dns64Probe(async::HostLookup lookup = async::lookup_host) : lookup_(std::move(lookup)) {}

  // A network that does not say it within two seconds has none.
  async::Task<Dns64> result();

 private:
  struct Question {
    async::Instant asked;
    async::WatchReceiver<Dns64> answer;
  };
  Question latest();

  const async::HostLookup lookup_;
  std::mutex mutex_;
  std::optional<Question> latest_;
};

// The first address of the name, IPv6 before IPv4. Asks the system's resolvers as they are now, or
// the service's over HTTPS if there are none. Fails as "host unreachable".
async::Task<error::IoResult<Authority>> resolve_on_device(Authority target,
                                                          std::shared_ptr<Dns64Probe> probe);

}  // namespace forward_proxy
