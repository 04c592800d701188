#pragma once

#include <optional>

#include "network_info/network_info.h"
#include "registration/edge_endpoints.h"
#include "settings/split_tunnel.h"
#include "split_tunnel/ip_range.h"

namespace settings {
struct GlobalConfiguration;
}
namespace registration {
struct Registration;
}

namespace split_tunnel {

// All but these networks go through the tunnel, or only they.
struct TunnelRouting {
  settings::SplitConfig::Mode mode = settings::SplitConfig::Exclude;
  std::vector<ip::Network> networks;

  bool is_include() const { return mode == settings::SplitConfig::Include; }
  std::string_view to_text() const { return is_include() ? "Include-only" : "Exclude-only"; }
};

// A resolver that only the network itself can reach.
struct LinkResolver {
  ip::Address address;
  ip::Network link;  // whose route to the resolver loses only against those inside this network
};
// Returns those of `resolvers` that share a link with the Mac, and the private addresses that the
// network has named: such a resolver stands behind the router, and any route of the tunnel would
// take it.
std::vector<LinkResolver> resolvers_beside_tunnel(std::span<const ip::Address> resolvers,
                                                  const network_info::NetworkInfo& network);

// The parts of the local network that stay out of the tunnel, whatever the routing says.
struct LanRangeConfig {
  // The part to which the user has been granted access.
  std::optional<ip::Network> excluded = {};
  // None on an unusable network.
  std::optional<network_info::LocalAreaNetwork> local_network = {};
  // The network's gateway, if the routes have to leave it out: the tunnel itself leaves through it.
  // The firewall treats it like any other address, because a strange network chooses which it has.
  std::optional<ip::Address> router = {};
  // The network's resolvers, if programs reach them only when the routes leave their addresses out,
  // with all other ports. Empty where only the DNS proxy asks them, since its sockets do not follow
  // the tunnel's routes.
  std::vector<LinkResolver> resolvers = {};
};

LanRangeConfig lan_range_config(const settings::GlobalConfiguration& settings,
                                const network_info::NetworkInfo& network);

// The split tunnel of the settings, extended by the exceptions that every connection needs, for one
// network.
struct ActiveSplitConfig {
  settings::SplitConfig config;
  LanRangeConfig lan;

  // Without the hosts, whose addresses are learnt later.
  TunnelRouting configured_tunnel_routing() const;
  std::vector<ip::Network> all_excluded_ips() const;
};

// `fixed_addresses` and `connector_routes` stay out of the tunnel: an include list loses the
// entries that overlap them.
ActiveSplitConfig active_split_config(const settings::GlobalConfiguration& settings,
                                      std::span<const ip::Address> fixed_addresses,
                                      std::span<const ip::Network> connector_routes,
                                      const network_info::NetworkInfo& network);

// Networks outside the tunnel by configuration, then all that is outside `inside`. Nothing while
// there is no tunnel.
std::vector<ip::Network> exclude_addrs_from(const std::optional<IpRange>& inside,
                                            const ActiveSplitConfig& active);

// The endpoints of the edge: those that the settings choose, else the registration's.
std::vector<registration::VaylSocketAddrPair> gather_override_ips(
    const settings::GlobalConfiguration& settings, const registration::Registration& registration);

}  // namespace split_tunnel
