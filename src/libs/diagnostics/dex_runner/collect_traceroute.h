#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>

#include "api_dex/traceroute_result.h"
#include "async/task.h"
#include "error/error.h"
#include "host_lookup/host_lookup.h"
#include "record/record.h"

// Traceroutes, as administrators have them run and as the diagnostics use them.
namespace dex_runner {

struct TraceOptions {
  // Goes on to the next hop when so many probes in a row got no answer.
  std::optional<std::uint64_t> silent_hop_skip;
  std::optional<std::chrono::nanoseconds> probe_time_limit;   // no probe is sent after it
  std::optional<std::chrono::nanoseconds> lookup_time_limit;  // for the names of all hops together
  std::uint16_t probes_per_hop = 3;
};

struct TracerouteWrapper {
  api_dex::Traceroute traceroute;
  bool tunneled = false;  // whether the destination is reached through the tunnel
  RECORD(TracerouteWrapper);
};

// `host` is a name or an address. Probes follow the system's routes. When the task is dropped, no
// further probe is sent.
async::Task<error::Result<TracerouteWrapper>> collect_trace_with(
    std::string host, TraceOptions options, host_lookup::Resolvers resolvers = {});

// The scheduled test. If the tunnel leads to its host, the path to the edge comes with the result;
// `connected_peer` is asked for the edge's address then.
async::Task<error::Result<TracerouteWrapper>> run_traceroute_test(
    std::string host, std::function<std::optional<ip::Address>()> connected_peer);

}  // namespace dex_runner
