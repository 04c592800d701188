#pragma once

#include <functional>
#include <vector>

#include "async/broadcast.h"
#include "async/task.h"
#include "connection_errors/errors.h"
#include "dns_log/entry.h"
#include "ip/socket_address.h"

namespace proxying_dns {

// Completes when the Mac would resolve names without the proxy, and cannot with it. Without a
// tunnel nothing else would notice: no page loads, and nobody finds the way to a portal's login.
//
// Costs nothing while queries are answered. Once the upstream has been silent for ten seconds, each
// further query that fails may start `is_upstream_to_blame`, with growing pauses between them.
async::Task<connection_errors::VaylRuntimeError> watch_upstream(
    async::BroadcastReceiver<dns_log::DnsLogEntry> answers,
    std::function<async::Task<bool>()> is_upstream_to_blame);

// Whether these resolvers know an ordinary name. The system's own is the proxy, and says nothing of
// the network while the upstream is silent.
async::Task<bool> resolves_names(std::vector<ip::SocketAddress> resolvers);

}  // namespace proxying_dns
