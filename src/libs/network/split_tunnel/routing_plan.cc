/*
 * Works out from the settings, the fixed addresses and the local network what goes into the
 * tunnel, and turns it into routes and firewall rules. ConnectionRouting::plan() makes the range;
 * tunnel_routes() then takes out the router and some resolvers, for the desktop routes as for
 * those of the extension. split_firewall_operation() uses the plan without that last step. Exclude
 * mode is handled as the inverse of its list, so both modes share the same range of included
 * addresses.
 */
#include "split_tunnel/routing_plan.h"

#include <algorithm>

#include "events/log.h"
#include "events/span.h"

namespace split_tunnel {

namespace {

constexpr ip::Address unspecified_v4, unspecified_v6(0, 0, 0, 0, 0, 0, 0, 0);
// No DNS answer has these routed: a host may be known as 0.0.0.0 or ::1.
constexpr ip::Network own_addresses[] = {
    {{0, 0, 0, 0}, 8}, {{127, 0, 0, 0}, 8}, {{0, 0, 0, 0, 0, 0, 0, 0}, 127}};

std::vector<ip::Address> joined(std::initializer_list<std::vector<ip::Address>> lists) {
  std::vector<ip::Address> all;
  for (const auto& list : lists) all.insert(all.end(), list.begin(), list.end());
  return all;
}

// Removes the resolvers that these routes would take from their own link. Only where it is needed:
// the routes that are left around a removed address are narrow, and take all its neighbours into
// the tunnel.
void leave_to_their_link(std::span<const LinkResolver> resolvers, IpRange& routes) {
  for (bool done = resolvers.empty(); !done;) {
    auto taken = std::ranges::find_if(
        resolvers, [networks = routes.networks()](const LinkResolver& resolver) {
          return std::ranges::any_of(networks, [&](const ip::Network& route) {
            return route.contains(resolver.address) && resolver.link.contains(route);
          });
        });
    done = taken == resolvers.end();
    if (!done) routes.remove(taken->address);
  }
}

}  // namespace

IpRange calculate_include_ip_range_from_routing(const TunnelRouting& routing) {
  IpRange listed(routing.networks);
  if (routing.is_include()) return listed;
  listed.add(unspecified_v4);
  listed.add(unspecified_v6);
  return listed.invert();
}

IpRange tunnel_routes(IpRange range, const LanRangeConfig& lan) {
  // The router goes first, since the routes left around it can be the ones that take a resolver.
  if (lan.router) range.remove(*lan.router);
  leave_to_their_link(lan.resolvers, range);
  return range;
}

// Resolvers that have gone may stay out: while the daemon's own are configured, the network does
// not show those of the user. So may all of a network that the Mac has left for none.
bool is_outdated(const TunnelRouting& routing, const LanRangeConfig& made_for,
                 const LanRangeConfig& present) {
  // Both sides are planned with the same routing and without an edge, so only the local network
  // can make them differ.
  auto routes_around = [&](const LanRangeConfig& lan) {
    return tunnel_routes(ConnectionRouting{.lan = lan}.plan(routing, std::nullopt).include_ranges,
                         lan);
  };
  LanRangeConfig wanted = present.local_network ? present : made_for;
  // With the resolvers of both, one that has merely disappeared changes nothing. Duplicates do no
  // harm: once an address is out, no route takes it.
  for (const auto* resolvers : {&present.resolvers, &made_for.resolvers})
    wanted.resolvers.insert(wanted.resolvers.end(), resolvers->begin(), resolvers->end());
  return routes_around(wanted) != routes_around(made_for);
}

TunnelRoutingPlan ConnectionRouting::plan(const TunnelRouting& routing,
                                          std::optional<ip::Address> edge) const {
  SPAN_INFO(span, "calculate_include_ip_range");
  TunnelRoutingPlan plan{calculate_include_ip_range_from_routing(routing),
                         joined({fixed.anycast_excludes, fixed.fixed_excluded_ips, extra_excluded}),
                         IpRange(own_addresses)};
  if (edge) plan.excluded_addrs.insert(plan.excluded_addrs.begin(), *edge);

  IpRange& range = plan.include_ranges;
  // Order decides here: an address that is both excluded and included ends up in the tunnel, as
  // the additions come second. Both kinds go into fixed_ranges, whose addresses DNS answers do not
  // move.
  for (const ip::Address& address : plan.excluded_addrs) {
    range.remove(address);
    plan.fixed_ranges.add(address);
  }
  for (const ip::Address& address : joined({extra_included, fixed.anycast_includes})) {
    range.add(address);
    plan.fixed_ranges.add(address);
  }
  // Comes last, so the excluded local network stays out even where an included address lies in it.
  if (lan.excluded) range.remove(*lan.excluded);
  // Only logs: the router itself is taken out later, in tunnel_routes().
  if (edge && lan.router && range.contains(*lan.router))
    LOG_INFO("Adding LAN inclusion using gateway exclusion").with("lan", *lan.local_network);
  LOG_TRACE("{}", range);
  return plan;
}

ConnectionRouting::StartRoutes ConnectionRouting::provider_start_routes(
    const TunnelRouting& routing) const {
  std::vector<ip::Network> from_unspecified;
  std::ranges::copy_if(routing.networks, std::back_inserter(from_unspecified),
                       [](auto& network) { return network.masked().address().is_unspecified(); });
  if (!routing.is_include() && !from_unspecified.empty()) {
    LOG_WARN(
        "Network Extension cannot exclude routes starting at the unspecified address, so "
        "0.0.0.0/8 and ::/16 stay inside the tunnel")
        .with("networks", from_unspecified);
  }
  // The split routes start as an empty include list in both modes.
  return {joined({extra_included, fixed.anycast_includes}), packet_tunnel_types::IncludeRoutes{}};
}

SplitTunnelRoutes ConnectionRouting::provider_split_routes(IpRange include_ranges,
                                                           const TunnelRouting& routing) const {
  include_ranges = tunnel_routes(std::move(include_ranges), lan);
  if (routing.is_include()) return packet_tunnel_types::IncludeRoutes{include_ranges.networks()};
  include_ranges.add(ip::Network(unspecified_v4, 8));
  include_ranges.add(ip::Network(unspecified_v6, 16));
  return packet_tunnel_types::ExcludeRoutes{include_ranges.invert().networks()};
}

firewall::FirewallTransactionBuilder& SplitFirewallOperation::apply_to(
    firewall::FirewallTransactionBuilder& builder) const {
  // Both lists are set each time, so a change of mode leaves no subnets of the other kind behind.
  if (kind == AllowSubnets) return builder.set_allowed_subnets(networks).set_dropped_subnets({});
  return builder.set_allowed_subnets({}).set_dropped_subnets(networks);
}

SplitFirewallOperation split_firewall_operation(const TunnelRouting& routing,
                                                TunnelRoutingPlan plan) {
  IpRange& closed = plan.include_ranges;
  // The split rules must not open the excluded addresses to all traffic: they are dropped in
  // include mode and missing from the allowed list in exclude mode.
  for (const ip::Address& address : plan.excluded_addrs) closed.add(address);
  if (routing.is_include()) return {SplitFirewallOperation::DropSubnets, closed.networks()};
  return {SplitFirewallOperation::AllowSubnets, closed.invert().networks()};
}

SplitFirewallOperation fallback_firewall_operation(const ActiveSplitConfig& active,
                                                   const FixedIps& fixed,
                                                   const DynamicSplitTunnelCache& cache) {
  TunnelRouting routing = cache.widen_subnets(active.configured_tunnel_routing());
  // Without a tunnel there is no edge, and router and resolvers matter only for routes, so the
  // fixed addresses and the excluded local network are enough.
  ConnectionRouting without_tunnel{.fixed = fixed, .lan = {.excluded = active.lan.excluded}};
  return split_firewall_operation(routing, without_tunnel.plan(routing, std::nullopt));
}

}  // namespace split_tunnel
