#pragma once

#include <atomic>
#include <memory>
#include <mutex>

#include "dns_resolver/connection.h"

namespace dns_resolver {

// The way to one server by one protocol: a connection that all queries share, opened when one is
// needed. Any tasks may send at once.
//
//   state     a query                       leaves it when
//   none      begins to open a connection
//   opening   waits for it                  it is open, or has failed (none)
//   open      uses it                       it closes, or is silent for a query's whole time (none)
//
// Opening has a task and a time limit of its own, so it goes on when the query that began it is
// answered by another server.
class Link {
 public:
  Link(NameServer server, std::shared_ptr<ConnectionProvider> provider,
       async::Duration connect_timeout);

  async::Task<Result<dns::Message>> send(dns::Message query, async::Instant deadline);

 private:
  struct Dial;
  std::shared_ptr<Dial> current_dial();
  void abandon(const std::shared_ptr<Dial>& dial);

  const NameServer server_;
  const std::shared_ptr<ConnectionProvider> provider_;
  const async::Duration connect_timeout_;

  std::mutex mutex_;
  std::shared_ptr<Dial> dial_;  // dropped without the lock: it has a task
};

}  // namespace dns_resolver
