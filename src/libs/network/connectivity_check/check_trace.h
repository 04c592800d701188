// Whether a connection works: all checks of trace.h and dns_checks.h that fit its mode, at once.

#pragma once

#include "connectivity_check/trace.h"
#include "settings/operation_mode.h"

namespace connectivity_check {

struct ConnectivityCheckConfig {
  std::vector<ip::Address> inside_tunnel_ips;   // never empty
  std::vector<ip::Address> outside_tunnel_ips;  // none: nothing is checked outside
  settings::OperationMode operation_mode;
  ConnectivityCheckMetadata metadata = {};

  std::string to_debug() const;
};

// The trace from inside the tunnel, or the first failure. One outside is told only when all else
// has passed, since a connection is kept in spite of it. Also starts a latency probe for each
// address outside. What still runs when this ends or is dropped goes on to its own time limit, so
// that the log has the outcome of every check.
async::Task<Checked<edge::TraceResult>> check_trace(ConnectivityCheckConfig config);

}  // namespace connectivity_check
