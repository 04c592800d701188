#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "async/task.h"
#include "error/error.h"
#include "ip/socket_address.h"

namespace async {

// The addresses of a host, a name or an address itself, as the system's resolver gives them: the
// one to try first comes first, and there is at least one. The resolver takes its time to give up,
// and goes on when nobody waits for it any more.
Task<error::Result<std::vector<ip::SocketAddress>>> lookup_host(std::string host,
                                                                std::uint16_t port);

// For callers whose tests answer in the place of lookup_host().
using HostLookup = std::function<decltype(lookup_host)>;

}  // namespace async
