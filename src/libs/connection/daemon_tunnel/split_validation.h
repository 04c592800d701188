#pragma once

#include <optional>

#include "daemon_status/unable_reason.h"
#include "network_info/network_info.h"
#include "settings/split_tunnel.h"

namespace daemon_tunnel {

// Logs the network's resolvers that the tunnel would cut off, and answers how it would cut off the
// local network, if it would. None of it keeps a tunnel from connecting.
std::optional<daemon_status::InvalidSplitConfigIpRule> validate_split_tunnel_config(
    const network_info::NetworkInfo& network, const settings::SplitConfig& split, bool proxies_dns);

}  // namespace daemon_tunnel
