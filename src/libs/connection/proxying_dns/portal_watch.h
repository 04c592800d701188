#pragma once

#include <functional>

#include "async/broadcast.h"
#include "async/task.h"
#include "captive_portal/verdict.h"
#include "connection_errors/errors.h"
#include "dns_log/entry.h"

namespace proxying_dns {

// Completes when a captive portal keeps the upstream from answering. Without a tunnel nothing else
// would notice: no name resolves, and nobody finds the way to the login.
//
// Costs nothing while queries are answered. Once the upstream has been silent for ten seconds, each
// further query that fails may start a detection, with growing pauses between them.
async::Task<connection_errors::VaylRuntimeError> watch_for_portal(
    async::BroadcastReceiver<dns_log::DnsLogEntry> answers,
    std::function<async::Task<captive_portal::Verdict>()> detect);

}  // namespace proxying_dns
