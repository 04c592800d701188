/*
 * Builds the tunnel's network settings from lists of networks and describes how they are written
 * as JSON. IPv4 routes carry a netmask and IPv6 routes a prefix length. Split routes hold a mode
 * and one list in memory, but are written as an object whose key is the mode, with
 * WrittenSplitRoutes as the step between.
 */
#include "packet_tunnel_types/network_settings.h"

#include "record/describe.h"

namespace packet_tunnel_types {

namespace {

// Masks an address of all ones, so that a prefix of 8 leaves 255.0.0.0.
ip::Address netmask_of(unsigned prefix) {
  return ip::Network({255, 255, 255, 255}, prefix).masked().address();
}

}  // namespace

struct WrittenSplitRoutes {
  std::optional<RouteAddrs> include;
  std::optional<RouteAddrs> exclude;
  RECORD(WrittenSplitRoutes);

  static WrittenSplitRoutes of(const SplitRoutes& split) {
    // Only the chosen side is set. It is set even when its lists are empty, so the mode survives
    // in the JSON.
    WrittenSplitRoutes written;
    (split.mode == SplitRoutes::include ? written.include : written.exclude) = split.routes;
    return written;
  }
  static std::expected<SplitRoutes, std::string> read(WrittenSplitRoutes written) {
    if (written.include) return SplitRoutes{SplitRoutes::include, std::move(*written.include)};
    if (written.exclude) return SplitRoutes{SplitRoutes::exclude, std::move(*written.exclude)};
    return std::unexpected("missing field `exclude`");
  }
};

DESCRIBE_RECORD(RouteV4) {
  record.field("addr", addr);
  record.field("netmask", netmask);
}

DESCRIBE_RECORD(RouteV6) {
  record.field("addr", addr);
  record.field("prefix_len", prefix_len);
}

DESCRIBE_RECORD(RouteAddrs) {
  record.field("v4", v4);
  record.field("v6", v6);
}

DESCRIBE_RECORD(WrittenSplitRoutes) {
  // Leaves out the side that is not set, so just one key is written.
  record.omit_unset();
  record.field("include", include);
  record.field("exclude", exclude);
}

DESCRIBE_RECORD(ProviderNetworkSettings) {
  record.field("local_ipv4", local_ipv4);
  record.field("local_ipv6", local_ipv6);
  record.field("dns_servers", dns_servers);
  record.field("dns_search_domains", dns_search_domains);
  record.field("mtu", mtu);
  record.field("split_routes", split_routes);
}

const record::Type& SplitRoutes::record_type() {
  return record::written_as<SplitRoutes, WrittenSplitRoutes::of, WrittenSplitRoutes::read>();
}

RouteAddrs RouteAddrs::from(const std::vector<ip::Network>& networks) {
  RouteAddrs routes;
  for (const ip::Network& network : networks) {
    if (network.address().is_v4()) {
      routes.v4.push_back({network.address(), netmask_of(network.prefix())});
    } else {
      // An IPv6 prefix is at most 128 and fits the byte.
      routes.v6.push_back({network.address(), static_cast<std::uint8_t>(network.prefix())});
    }
  }
  return routes;
}

SplitRoutes SplitRoutes::from(const SplitTunnelRoutes& routes) {
  if (const auto* included = std::get_if<IncludeRoutes>(&routes))
    return {include, RouteAddrs::from(included->networks)};
  return {exclude, RouteAddrs::from(std::get<ExcludeRoutes>(routes).networks)};
}

}  // namespace packet_tunnel_types
