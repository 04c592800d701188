#include "firewall/ruleset.h"

#include <set>

namespace firewall {

namespace {

namespace pf = packet_filter;
using enum pf::Direction;
using pf::Action;
using pf::Endpoint;
using pf::Family;
using pf::Rule;
using Port = std::optional<std::uint16_t>;

constexpr std::uint16_t dns_port = 53, http_port = 80, time_port = 123, https_port = 443;
// The accounts of the system's services on every Mac: _mdnsresponder, which asks for all programs'
// names, and _timed, which sets the clock.
constexpr std::uint32_t root = 0, system_resolver = 65, time_service = 266;
// The windows, which are open only for a while, and whose traffic they are for.
constexpr std::uint8_t system_window = 1, daemon_window = 2, time_window = 3;
constexpr ip::Network link_local({0xfe80, 0, 0, 0, 0, 0, 0, 0}, 10);

Endpoint at(const ip::Network& network, Port port = {}) {
  return {routing::Prefix::of(network.address().bytes(), network.prefix()), port};
}
Endpoint at(const ip::Address& host, Port port = {}) { return at(ip::Network(host), port); }
Endpoint any_host(std::uint16_t port) { return {.port = port}; }

Family family_of(const ip::Address& address) {
  return address.is_v6() ? Family::inet6 : Family::inet;
}
pf::Protocol filter_protocol(Protocol protocol) {
  return protocol == Protocol::Tcp ? pf::Protocol::tcp : pf::Protocol::udp;
}

// The rules for each kind of exception. All but the closing ones are quick: the first match
// decides.
class PolicyBatch {
 public:
  void allow_loopback() { add({.interface = "lo0"}); }

  // Only packets from the tunnel's own addresses and from link-local ones go in: any other source
  // would tell the edge of the local network. Those to its own addresses would come straight back.
  void allow_tun(const TunnelInterface& tunnel) {
    const std::string& name = tunnel.name;
    for (const ip::Address& own : tunnel.addresses) {
      add_with_state({.action = Action::drop, .direction = out, .interface = name, .to = at(own)});
      add_with_state({.direction = out, .interface = name, .from = at(own)});
    }
    add_with_state({.direction = out, .interface = name, .from = at(link_local)});
    add_with_state({.direction = in, .interface = name});
  }

  void allow_interface(const std::string& name) {
    add({.direction = in, .interface = name});
    add({.direction = out, .interface = name});
  }

  // As a client, and as the server for virtual machines and shared connections.
  void allow_dhcp() {
    Endpoint client = any_host(68), server = any_host(67);
    add_with_state(udp(out, Family::inet, client, server));
    add(udp(in, Family::inet, server, client));
    add_with_state(udp(in, Family::inet, client, server));
    add_with_state(udp(out, Family::inet, server, client));
  }

  void allow_dhcp_v6() {
    constexpr ip::Address relays_and_servers(0xff02, 0, 0, 0, 0, 0, 1, 2);  // RFC 8415, 7.1
    constexpr ip::Address all_servers(0xff05, 0, 0, 0, 0, 0, 1, 3);
    for (const ip::Address& group : {relays_and_servers, all_servers}) {
      Endpoint client = at(link_local, 546), server = at(group, 547);
      add_with_state(udp(out, Family::inet6, client, server));
      add_with_state(udp(in, Family::inet6, client, server));
      add_with_state(udp(out, Family::inet6, server, client));
    }
  }

  void allow_icmpv6() { add_both_ways({.family = Family::inet6, .protocol = pf::Protocol::icmp6}); }

  void allow_incoming_icmpv4() {
    add({.direction = in, .family = Family::inet, .protocol = pf::Protocol::icmp});
  }

  void allow_outbound(Protocol protocol, const ip::Address& host, Port port) {
    add_with_state({.direction = out,
                    .family = family_of(host),
                    .protocol = filter_protocol(protocol),
                    .to = at(host, port)});
  }

  // An IPv6 host needs no rule for that.
  void allow_ping(const ip::Address& host) {
    if (host.is_v6()) return;
    add({.direction = out,
         .family = Family::inet,
         .protocol = pf::Protocol::icmp,
         .to = at(host),
         .echo_requests_only = true});
  }

  // Without states, of which a resolver's many short exchanges would leave one each.
  void allow_no_state(const DnsResolver& resolver, const std::string& interface, Endpoint local) {
    for (Protocol protocol : resolver.protocols) {
      add_both_ways({.interface = interface,
                     .family = family_of(resolver.address.address),
                     .protocol = filter_protocol(protocol),
                     .from = local,
                     .to = at(resolver.address.address, resolver.address.port)});
    }
  }

  // Whatever uses a window ends with it, or a program that has got through would stay outside. For
  // the system's own services only, since users can bring about the failures that open these ports:
  // a VPN needs no more than one of them.
  void open_udp(std::uint8_t window, std::uint16_t port, std::uint32_t service) {
    for (std::uint32_t user : {root, service}) {
      Rule rule = udp(out, Family::any, {}, any_host(port));
      rule.user = user;
      rule.window = window;
      add_with_state(std::move(rule));
    }
  }
  void open_dns(std::uint8_t window) { open_udp(window, dns_port, system_resolver); }

  void open_tcp(std::uint8_t window, Endpoint to, std::optional<std::uint32_t> user = {}) {
    add_with_state({.direction = out,
                    .protocol = pf::Protocol::tcp,
                    .to = to,
                    .user = user,
                    .window = window});
  }

  void allow_route(const ip::Address& host) {
    add_both_ways({.family = family_of(host), .to = at(host)});
  }

  void filter_subnets(Action action, const std::vector<ip::Network>& networks) {
    for (const ip::Network& network : networks)
      add_both_ways({.action = action, .to = at(network)});
  }

  // The Mac's own programs learn at once that there is no way; strangers learn nothing.
  std::vector<Rule> finalize(CatchAllPolicy policy) && {
    if (policy == CatchAllPolicy::Deny) {
      add({.action = Action::drop, .direction = in, .quick = false});
      add({.action = Action::refuse, .direction = out, .quick = false});
    }
    return std::move(rules_);
  }

 private:
  static Rule udp(pf::Direction direction, Family family, Endpoint from, Endpoint to) {
    return {.direction = direction,
            .family = family,
            .protocol = pf::Protocol::udp,
            .from = from,
            .to = to};
  }

  void add(Rule rule) { rules_.push_back(std::move(rule)); }

  void add_with_state(Rule rule) {
    rule.keep_state = true;
    add(std::move(rule));
  }

  // The rule for what goes out, and its mirror image for what comes back.
  void add_both_ways(Rule rule) {
    rule.direction = out;
    add(rule);
    rule.direction = in;
    std::swap(rule.from, rule.to);
    add(std::move(rule));
  }

  std::vector<Rule> rules_;
};

void allow_tunnel_interface(PolicyBatch& batch, const TunnelInterface& tunnel,
                            const std::vector<DnsResolver>& resolvers) {
  for (const DnsResolver& resolver : resolvers) {
    for (const ip::Address& own : tunnel.addresses) {
      if (own.is_v6() != resolver.address.address.is_v6()) continue;
      batch.allow_no_state(resolver, tunnel.name, at(own));
    }
  }
  batch.allow_tun(tunnel);
}

void allow_service(PolicyBatch& batch, const FirewallConfiguration& config) {
  for (const ip::Address& host : config.api_ips) {
    batch.allow_outbound(Protocol::Tcp, host, https_port);
  }
  for (const ip::Address& host : config.anycast_excluded_ips) {
    batch.allow_outbound(Protocol::Tcp, host, https_port);
    batch.allow_ping(host);
  }
  for (const ip::Address& host : config.speedtest_excluded_ips) {
    batch.allow_outbound(Protocol::Udp, host, {});
    batch.allow_outbound(Protocol::Tcp, host, https_port);
  }
  std::set<ip::Address> edges;
  for (const ip::SocketAddress& edge : config.tunnel_udp_endpoints) {
    batch.allow_outbound(Protocol::Udp, edge.address, edge.port);
    edges.insert(edge.address);
  }
  for (const ip::SocketAddress& edge : config.tunnel_tcp_endpoints) {
    batch.allow_outbound(Protocol::Tcp, edge.address, edge.port);
    edges.insert(edge.address);
  }
  for (const ip::Address& edge : edges) batch.allow_ping(edge);
  for (const DnsResolver& resolver : config.dns_resolvers) batch.allow_no_state(resolver, "", {});
  for (const ip::Address& resolver : config.network_resolvers)
    batch.allow_no_state({{resolver, dns_port}, {Protocol::Udp, Protocol::Tcp}}, "", {});
}

}  // namespace

std::vector<Rule> build_rules(const FirewallConfiguration& config) {
  PolicyBatch batch;
  batch.allow_loopback();
  if (config.tunnel_interface) {
    allow_tunnel_interface(batch, *config.tunnel_interface, config.dns_resolvers_in_tunnel);
  }
  for (const std::string& name : config.allowed_interfaces) batch.allow_interface(name);
  batch.allow_dhcp();
  batch.allow_dhcp_v6();
  batch.allow_icmpv6();
  batch.allow_incoming_icmpv4();
  allow_service(batch, config);
  if (config.apple_captive_subnets) {
    batch.open_dns(system_window);
    for (const ip::Network& network : *config.apple_captive_subnets)
      batch.open_tcp(system_window, at(network));
  }
  batch.filter_subnets(Action::pass, config.allowed_subnets);
  if (!config.captive_portal_detections.empty()) {
    batch.open_dns(daemon_window);
    batch.open_tcp(daemon_window, any_host(http_port), root);
    batch.open_tcp(daemon_window, any_host(https_port), root);
  }
  // With a wrong date no certificate is valid, and so no tunnel comes up that could carry the time.
  if (!config.tunnel_interface) batch.open_udp(time_window, time_port, time_service);
  for (const ip::Address& host : config.customer_managed_endpoints) batch.allow_route(host);
  if (config.catch_all_policy == CatchAllPolicy::Ignore) {
    batch.filter_subnets(Action::drop, config.dropped_subnets);
  }
  return std::move(batch).finalize(config.catch_all_policy);
}

}  // namespace firewall
