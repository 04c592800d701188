// One text that tells support staff what reaches the service from this computer, inside the tunnel
// and outside. For the daemon and for `vayl-diag`.

#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "async/task.h"
#include "ip/socket_address.h"
#include "vayl_ipc/client.h"

namespace connectivity_report {

// The title of a part of a report, between two rules.
std::string heading(std::string_view title);

// A host that is to be asked for its pages.
struct ConnectivityHost {
  std::string name;
  std::vector<ip::SocketAddress> addresses;  // with the port 0
};

ConnectivityHost inside_tunnel_host();

struct Resolved {
  ConnectivityHost host;  // as it was when the lookup fails
  std::string text;       // what the report tells of it
};
async::Task<Resolved> resolve_dns(ConnectivityHost host);

// Fetches the trace and the statistics of the connection from each address, all at once, within
// three seconds.
async::Task<std::string> do_trace(ConnectivityHost host);

// Measures the round-trip MTU inside the tunnel, which is the daemon's to do.
async::Task<std::string> round_trip_mtu_report();
// Has the daemon measure it. `client` may be a connection that has failed; it outlives the task.
async::Task<std::string> ask_for_round_trip_mtu(
    const vayl_ipc::IpcResult<vayl_ipc::AsyncIpcClient>* client);

struct ConnectivityTargets {
  std::vector<ip::Address> outside_tunnel;
  std::optional<ip::Address> tunnel_endpoint;
};

// Everything, at the same time. `round_trip_mtu` is one of the two above. It takes half a minute at
// most.
async::Task<std::string> connectivity_checks(ConnectivityTargets targets,
                                             async::Task<std::string> round_trip_mtu);

}  // namespace connectivity_report
