#pragma once

#include <functional>

#include "async/broadcast.h"
#include "async/task.h"
#include "connection_errors/errors.h"
#include "dns_log/entry.h"

namespace proxying_dns {

// Completes when the Mac would resolve names without the proxy, and cannot with it. Without a
// tunnel nothing else would notice: no page loads, and nobody finds the way to a portal's login.
//
// Costs nothing while queries are answered. Once the upstream has been silent for ten seconds, each
// further query that fails may start `is_upstream_to_blame`, with growing pauses between them.
async::Task<connection_errors::VaylRuntimeError> watch_upstream(
    async::BroadcastReceiver<dns_log::DnsLogEntry> answers,
    std::function<async::Task<bool>()> is_upstream_to_blame);

}  // namespace proxying_dns
