// What a change of the network means for the connection. Nothing here waits or changes anything.

#pragma once

#include <optional>

#include "network_info/changes.h"

namespace settings {
struct GlobalConfiguration;
}

namespace actor_connection {

// Whether the names of the split tunnel may now resolve to other addresses.
bool outdates_split_tunnel_cache(const network_info::NetworkChanges& changes,
                                 const settings::GlobalConfiguration& settings);

// Whether the route to the edge has changed, so that earlier failures say nothing about it.
bool is_another_uplink(const network_info::NetworkChanges& changes);

// The addresses of the primary interfaces: one for IPv4 and one for IPv6, where there is one.
std::vector<ip::Address> uplink_addresses(const network_info::NetworkInfo& network);

bool has_primary_named(const network_info::NetworkInfo& network, const std::string& name);

// Whether the system still sends its queries to the daemon's DNS proxy.
bool lists_own_resolver(const network_info::NetworkInfo& network);

// The actor's situation when the network changes. While it is connecting it does not react.
struct Standing {
  bool is_connected = false;
  std::optional<ip::Address> tunnel_source = {};  // from which the edge is reached
  // The tunnel's routes were made for another local network, or before this one was known: IPv4 may
  // come after a tunnel that goes over IPv6.
  bool is_outdated = false;
  bool awaits_dns_restore = false;
};

enum class NetworkResponse : std::uint8_t {
  Nothing,
  Reconnect,
  EndDnsRestoreDelay,
  ReapplyDns,
};

NetworkResponse respond_to_network_changes(const network_info::NetworkChanges& changes,
                                           const settings::GlobalConfiguration& settings,
                                           const Standing& standing);

}  // namespace actor_connection
