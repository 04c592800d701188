// The connectivity check at the end of starting a tunnel or the local proxy.

#pragma once

#include <functional>

#include "connection_config/component_tasks.h"
#include "connectivity_check/check_trace.h"

namespace connection_config {

struct ConnectionConfig;

connectivity_check::ConnectivityCheckConfig tunnel_postcheck_config(const ConnectionConfig& config);

// Empty for a failure that does not mean that the tunnel is broken.
std::optional<daemon_status::ConnectivityCheckFailureReason>
get_inside_tunnel_connectivity_failure_reason(const connectivity_check::TraceFailed& failure);

using Check = std::function<async::Task<connectivity_check::Checked<edge::TraceResult>>(
    connectivity_check::ConnectivityCheckConfig)>;

// Repeats the check until it passes, for two and a half times the time that one has. Fails with the
// error of a task of `tasks` that ends meanwhile. Succeeds without a trace when the last failure
// has no reason.
async::Task<connection_errors::StartupResult<std::optional<edge::TraceResult>>>
run_connectivity_postcheck(connectivity_check::ConnectivityCheckConfig config,
                           ComponentTasks* tasks, Check check = connectivity_check::check_trace);

}  // namespace connection_config
