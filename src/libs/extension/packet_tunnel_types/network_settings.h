// The network settings that the system applies for the extension's tunnel. The engine writes them
// as JSON, and so does the daemon for a session without a tunnel.

#pragma once

#include <expected>
#include <optional>
#include <string>

#include "packet_tunnel_types/split_routes.h"

namespace packet_tunnel_types {

struct RouteV4 {
  ip::Address addr;
  ip::Address netmask;
  RECORD(RouteV4);
};

struct RouteV6 {
  ip::Address addr;
  std::uint8_t prefix_len = 0;
  RECORD(RouteV6);
};

struct RouteAddrs {
  std::vector<RouteV4> v4;
  std::vector<RouteV6> v6;
  RECORD(RouteAddrs);

  // Host bits stay as they are.
  static RouteAddrs from(const std::vector<ip::Network>& networks);
};

// {"include": routes} or {"exclude": routes}; of both, the first is read.
struct SplitRoutes {
  enum Mode { include, exclude };

  static SplitRoutes from(const SplitTunnelRoutes& routes);
  static const record::Type& record_type();
  bool operator==(const SplitRoutes&) const = default;

  Mode mode = include;
  RouteAddrs routes;
};

struct ProviderNetworkSettings {
  ip::Address local_ipv4;
  ip::Address local_ipv6{0, 0, 0, 0, 0, 0, 0, 0};
  std::vector<ip::Address> dns_servers;  // without any, the tunnel has no DNS settings
  std::vector<std::string> dns_search_domains;
  std::uint16_t mtu = 0;
  SplitRoutes split_routes;
  RECORD(ProviderNetworkSettings);
};

}  // namespace packet_tunnel_types
