#pragma once

#include <optional>

#include "daemon_status/unable_reason.h"
#include "network_info/network_info.h"
#include "settings/split_tunnel.h"

namespace daemon_tunnel {

// Logs the network's resolvers that would be unreachable with the tunnel, and returns whether and
// how the local network would be unreachable. Neither prevents a tunnel from connecting.
std::optional<daemon_status::InvalidSplitConfigIpRule> validate_split_tunnel_config(
    const network_info::NetworkInfo& network, const settings::SplitConfig& split, bool proxies_dns);

}  // namespace daemon_tunnel
