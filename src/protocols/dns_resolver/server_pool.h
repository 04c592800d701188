#pragma once

#include <memory>
#include <vector>

#include "dns_resolver/connection.h"

namespace dns_resolver {

// Sends messages as they are to a set of servers, and takes the first answer. It has no cache.
// Copies share the connections and what is known of the servers; any tasks may send at once.
//
// The servers that were fastest so far are asked first, `parallel_servers` at a time, and each that
// fails makes room for the next.
class ServerPool {
 public:
  ServerPool(const std::vector<NameServer>& servers, const ResolverOptions& options,
             const std::shared_ptr<ConnectionProvider>& provider);

  // A response with NOERROR or NXDOMAIN that has records in its answer section. One without them is
  // the error `no_records`, one with another code the error `response_code`.
  async::Task<Result<dns::Message>> send(dns::Message query) const;

 private:
  class Server;
  class Servers;
  std::shared_ptr<Servers> servers_;
};

}  // namespace dns_resolver
