// The sockets of the DNS proxy: port 53 on two addresses of the loopback interface.

#pragma once

#include "async/semaphore.h"
#include "connection_errors/errors.h"
#include "dns_proxy/serve.h"

namespace proxying_dns {

// The interface has the addresses while this lives. Failures are only logged, since binding the
// sockets will fail then.
class LocalhostAliases {
 public:
  LocalhostAliases();
  LocalhostAliases(const LocalhostAliases&) = delete;
  ~LocalhostAliases();
};

struct BoundSockets {
  async::Semaphore::Permit permit;  // the process has one; it must outlast the sockets
  dns_proxy::DnsSockets sockets;
};

// Waits up to five seconds for the proxy of an earlier connection to release them. Binds all or
// none.
async::Task<connection_errors::StartupResult<BoundSockets>> bind_sockets();

// Whether bind_sockets() would succeed while no connection has them.
bool can_listen();

}  // namespace proxying_dns
