#pragma once

#include <optional>
#include <vector>

#include "firewall/configuration.h"
#include "ip/socket_address.h"
#include "settings/dns.h"

namespace settings {
struct GlobalConfiguration;
}

namespace connection_config {

using DnsUpstreamKind = settings::DnsMode;

// Empty in modes without DNS. An organisation's gateway is always queried over HTTPS.
std::optional<DnsUpstreamKind> dns_upstream_kind(const settings::GlobalConfiguration& settings);

// The addresses of the DNS proxy's upstream, which routes and firewall must allow.
struct DnsResolverSplitConfig {
  bool inside_tunnel = false;
  std::vector<ip::SocketAddress> endpoints;  // inside the tunnel: one
  std::vector<firewall::Protocol> protocols;

  // `resolvers` is not empty.
  static DnsResolverSplitConfig from_mode(DnsUpstreamKind kind, bool has_tunnel,
                                          const std::vector<ip::Address>& resolvers,
                                          std::optional<ip::Address> override_ip,
                                          bool doh_outside_tunnel);

  std::vector<ip::Address> ips() const;  // one for each endpoint
};

}  // namespace connection_config
