// Routes through the network, as texts for reports. If one cannot be traced, the text says why.

#pragma once

#include <string>

#include "async/task.h"
#include "dex_runner/collect_traceroute.h"
#include "ip/address.h"

namespace network_traces {

// The routers on the way to a name or an address.
async::Task<std::string> traceroute_text(std::string destination, dex_runner::TraceOptions options);

// The edge's answer to a request that comes to this address outside the tunnel.
async::Task<std::string> outside_tunnel_trace_text(ip::Address address);

}  // namespace network_traces
