#pragma once

#include "firewall/transaction.h"
#include "packet_tunnel_types/split_routes.h"
#include "split_tunnel/cache.h"

namespace split_tunnel {

// Addresses whose routing does not depend on the split tunnel's settings.
struct FixedIps {
  std::vector<ip::Address> anycast_excludes;
  std::vector<ip::Address> anycast_includes;
  // The addresses of managed networks, the device API and speed tests.
  std::vector<ip::Address> fixed_excluded_ips;
};

struct TunnelRoutingPlan {
  IpRange include_ranges;                   // what goes into the tunnel
  std::vector<ip::Address> excluded_addrs;  // what was kept out whatever the routing says
  IpRange fixed_ranges = {};                // those, and what was put in likewise
};

// The range that the routing alone sends into the tunnel.
IpRange calculate_include_ip_range_from_routing(const TunnelRouting& routing);

// The routes that send this range into the tunnel. They leave out the local network's router, and
// those of its resolvers that they would take from their own link.
IpRange tunnel_routes(IpRange range, const LanRangeConfig& lan);

// Whether a tunnel that was made for one local network has to be made anew for the present one: its
// routes take what should be reached there, or leave out what is no more there.
bool is_outdated(const TunnelRouting& routing, const LanRangeConfig& made_for,
                 const LanRangeConfig& present);

using packet_tunnel_types::SplitTunnelRoutes;

// Addresses that one attempt to connect adds to the routing. An included address has precedence
// over an excluded one, and a local network to which the user has access has precedence over both.
struct ConnectionRouting {
  FixedIps fixed;
  LanRangeConfig lan;
  std::vector<ip::Address> extra_excluded;  // resolvers beside the tunnel
  std::vector<ip::Address> extra_included;  // and in it

  TunnelRoutingPlan plan(const TunnelRouting& routing, std::optional<ip::Address> edge) const;

  // The extension starts with the addresses that are always included, and no routes until the
  // edge's address is known.
  struct StartRoutes {
    std::vector<ip::Address> always_included_ips;
    SplitTunnelRoutes split_routes;
  };
  StartRoutes provider_start_routes(const TunnelRouting& routing) const;
  SplitTunnelRoutes provider_split_routes(IpRange include_ranges,
                                          const TunnelRouting& routing) const;
};

// The firewall configuration that belongs to a plan. It does not open the plan's excluded
// addresses, which have narrower rules of their own.
struct SplitFirewallOperation {
  enum Kind { AllowSubnets, DropSubnets };  // beside the tunnel
  Kind kind = AllowSubnets;
  std::vector<ip::Network> networks;

  // Replaces both the allowed and the dropped subnets.
  firewall::FirewallTransactionBuilder& apply_to(
      firewall::FirewallTransactionBuilder& builder) const;
};

SplitFirewallOperation split_firewall_operation(const TunnelRouting& routing,
                                                TunnelRoutingPlan plan);

// The same while there is no tunnel.
SplitFirewallOperation fallback_firewall_operation(const ActiveSplitConfig& active,
                                                   const FixedIps& fixed,
                                                   const DynamicSplitTunnelCache& cache);

}  // namespace split_tunnel
