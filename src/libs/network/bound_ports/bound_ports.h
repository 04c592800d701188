// Finds the programs that use the addresses which the daemon could not bind.

#pragma once

#include <optional>
#include <set>
#include <string>
#include <vector>

#include "async/child.h"
#include "async/task.h"
#include "error/error.h"
#include "ip/socket_address.h"

namespace bound_ports {

using Addresses = std::set<ip::SocketAddress>;
using ProcessNames = std::vector<std::string>;  // sorted, each once

// Lists all internet sockets of the computer with their processes.
async::Child::Command build_lsof_or_netstat_command();

// Finds and logs the holders in that command's output. Nothing when there is no listing.
std::optional<ProcessNames> generate_bound_sockets_log(const error::Result<std::string>& listing,
                                                       const Addresses& failed);

// Runs that command and logs the holders, within three seconds.
async::Task<std::optional<ProcessNames>> log_bound_sockets(Addresses failed);

}  // namespace bound_ports
