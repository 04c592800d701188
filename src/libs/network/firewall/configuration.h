#pragma once

#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "ip/network.h"
#include "ip/socket_address.h"

// Which traffic may leave the Mac beside the tunnel. All components change this configuration
// through transactions (transaction.h) to the engine (engine.h), which turns it into rules
// (ruleset.h).
namespace firewall {

// The policy for traffic that no rule allows.
enum class CatchAllPolicy : std::uint8_t {
  Deny,
  Ignore,  // it passes, unless it is of a dropped subnet
};
std::string_view to_text(CatchAllPolicy policy);

enum class Protocol : std::uint8_t { Tcp, Udp };
std::string_view to_text(Protocol protocol);

struct DnsResolver {
  ip::SocketAddress address;
  std::vector<Protocol> protocols;
};

struct TunnelInterface {
  std::string name;
  std::vector<ip::Address> addresses;  // its own
};

struct FirewallConfiguration {
  // These two members are kept from one connection to the next.
  std::vector<ip::Address> api_ips;
  std::vector<ip::Address> customer_managed_endpoints;

  CatchAllPolicy catch_all_policy = CatchAllPolicy::Deny;
  std::optional<TunnelInterface> tunnel_interface;
  std::vector<std::string> allowed_interfaces;
  std::vector<ip::SocketAddress> tunnel_udp_endpoints;  // both sorted, without repeats
  std::vector<ip::SocketAddress> tunnel_tcp_endpoints;
  std::vector<ip::Network> allowed_subnets;
  std::vector<ip::Network> dropped_subnets;
  std::vector<ip::Address> anycast_excluded_ips;
  std::vector<ip::Address> speedtest_excluded_ips;
  std::vector<DnsResolver> dns_resolvers;
  std::vector<DnsResolver> dns_resolvers_in_tunnel;
  std::vector<ip::Address> network_resolvers;  // that only the network can reach
  // For the system's captive-portal assistant; even an empty list opens DNS.
  std::optional<std::vector<ip::Network>> apple_captive_subnets;
  std::set<std::uint64_t> captive_portal_detections;  // the numbers of the locks that need it open

  void reset_overrides();
};

}  // namespace firewall
