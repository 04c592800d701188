/*
 * Turns the settings and the state of the network into the split tunnel that is to apply. The
 * configured list is first reconciled with the required exclusions, then joined with the parts of
 * the local network that stay outside. The same test of the local network decides both the warning
 * and the exceptions. Everything here is computed from the arguments, so a change of network or
 * settings calls for a new computation.
 */
#include "split_tunnel/active_config.h"

#include <algorithm>

#include "events/log.h"
#include "product/service_addresses.h"
#include "registration/registration.h"
#include "settings/domain_name.h"
#include "settings/global_configuration.h"
#include "settings/queries.h"
#include "split_tunnel/routing_plan.h"

namespace split_tunnel {

namespace {

using settings::SplitAddress;
using settings::SplitConfig;

// The order counts when an include entry overlaps several of these: the report names the first
// one.
std::vector<SplitAddress> required_exclusions(std::span<const ip::Address> fixed_addresses,
                                              std::span<const ip::Network> connector_routes) {
  std::vector<SplitAddress> required;
  for (const ip::Address& address : fixed_addresses) {
    required.push_back({ip::Network(address), "Tunnel/API"});
  }
  required.push_back({ip::Network({0xfe80, 0, 0, 0, 0, 0, 0, 0}, 10), "IPv6 link-local"});
  required.push_back({ip::Network({255, 255, 255, 255}, 32), "DHCP Broadcast"});
  required.push_back({ip::Network({169, 254, 0, 0}, 16), "IPv4 link-local"});
  for (const ip::Network& route : connector_routes) required.push_back({route, "Connector Routes"});
  return required;
}

void report_conflict(std::string_view entry, std::string_view exclusion) {
  LOG_ERROR(
      "Bad configuration: {} cannot be in the include list because it matches required exclusion "
      "{}",
      entry, exclusion);
}

void drop_conflicts(SplitConfig& included, const std::vector<SplitAddress>& required) {
  std::erase_if(included.ips, [&](const SplitAddress& entry) {
    auto conflict = std::ranges::find_if(required, [&](const SplitAddress& exclusion) {
      return entry.address.contains(exclusion.address) || exclusion.address.contains(entry.address);
    });
    if (conflict == required.end()) return false;
    report_conflict(entry.address.to_text(), conflict->address.to_text());
    return true;
  });
  // Only an equal name counts here. A wildcard that covers such a host stays in the list, and
  // HostMatcher refuses the host itself later.
  std::erase_if(included.hosts, [](const settings::SplitHost& entry) {
    auto conflict =
        std::ranges::find(product::device_management_hosts, settings::normalize_domain(entry.host));
    if (conflict == product::device_management_hosts.end()) return false;
    report_conflict(entry.host, *conflict);
    return true;
  });
}

// The unrestricted variant is used only while no grant is running and the override is set. During
// a grant the ordinary check applies, whatever the override says.
network_info::LocalAreaNetworkResult usable_network(const settings::GlobalConfiguration& settings,
                                                    const network_info::NetworkInfo& network) {
  bool granted = !settings.lan_access_time.expired();
  return !granted && settings.allow_unrestricted_lan_override
             ? network.local_area_network_unrestricted()
             : network.local_area_network();
}

// The Mac's neighbours, as far as the policy allows: of a wide network only those around its own
// address.
ip::Network granted_range(const settings::GlobalConfiguration& settings,
                          const network_info::LocalAreaNetwork& lan, const ip::Address& own) {
  std::uint32_t size = settings.lan_allow_settings.subnet_size.get();
  if (size <= lan.subnet.prefix()) return lan.subnet;
  LOG_DEBUG("Clamping LAN network to configured subnet size").with("lan", lan).with("size", size);
  return ip::Network(own, size).masked();
}

// A gateway that claims an address elsewhere, or one that the policy sends into the tunnel without
// the rest of its network, is routed as the policy says.
std::optional<ip::Address> router_beside_tunnel(const SplitConfig& config,
                                                const network_info::LocalAreaNetwork& lan) {
  if (!lan.subnet.contains(lan.gateway)) return std::nullopt;
  IpRange inside = calculate_include_ip_range_from_routing(
      ActiveSplitConfig{config, {}}.configured_tunnel_routing());
  const bool is_singled_out = inside.contains(lan.gateway) && !inside.contains(lan.subnet);
  return is_singled_out ? std::nullopt : std::optional(lan.gateway);
}

}  // namespace

std::vector<LinkResolver> resolvers_beside_tunnel(std::span<const ip::Address> resolvers,
                                                  const network_info::NetworkInfo& network) {
  std::vector<LinkResolver> found;
  for (const ip::Address& resolver : resolvers) {
    // The count before the search tells whether an interface has matched this resolver. One that
    // several interfaces contain is listed once for each.
    const std::size_t found_before = found.size();
    for (const auto* interfaces : {&network.v4_ifaces, &network.v6_ifaces}) {
      for (const network_info::Interface& interface : *interfaces)
        if (interface.network.contains(resolver)) found.push_back({resolver, interface.network});
    }
    const bool is_behind_router =
        found.size() == found_before && resolver.is_private() &&
        std::ranges::count(network.dns_servers, resolver, &ip::SocketAddress::address) != 0;
    if (is_behind_router) found.push_back({resolver, ip::Network(resolver, 0)});
  }
  return found;
}

LanRangeConfig lan_range_config(const settings::GlobalConfiguration& settings,
                                const network_info::NetworkInfo& network) {
  LanRangeConfig config;
  // Enforced routes win however wide they are, and also over a socket's interface.
  const bool are_enforced = settings.enforce_routes && settings::uses_network_extension(settings);
  const bool system_asks =
      !settings::proxies_dns(settings.operation_mode) || settings.non_primary_dns == true;
  // Done before the local network is checked, so that an unusable network still gets its resolvers
  // while the other fields stay empty.
  if (are_enforced || system_asks)
    config.resolvers = resolvers_beside_tunnel(network.non_vayl_dns_servers(), network);
  if (are_enforced)
    for (LinkResolver& resolver : config.resolvers)
      resolver.link = ip::Network(resolver.address, 0);
  // The local network and its router are set with or without a grant; only the excluded range
  // needs one. That range is clamped around the first IPv4 interface's address, so a usable
  // network must have such an interface.
  auto lan = usable_network(settings, network);
  if (!lan) return config;
  config.local_network = *lan;
  config.router = router_beside_tunnel(settings.split_config, *lan);
  if (!settings.lan_access_time.expired())
    config.excluded = granted_range(settings, *lan, network.v4_ifaces.front().addr);
  return config;
}

TunnelRouting ActiveSplitConfig::configured_tunnel_routing() const {
  TunnelRouting routing{.mode = config.mode};
  for (const SplitAddress& entry : config.ips) routing.networks.push_back(entry.address);
  return routing;
}

std::vector<ip::Network> ActiveSplitConfig::all_excluded_ips() const {
  TunnelRouting routing = configured_tunnel_routing();
  return routing.is_include() ? IpRange(routing.networks).invert().networks() : routing.networks;
}

ActiveSplitConfig active_split_config(const settings::GlobalConfiguration& settings,
                                      std::span<const ip::Address> fixed_addresses,
                                      std::span<const ip::Network> connector_routes,
                                      const network_info::NetworkInfo& network) {
  // Works on a copy. In include mode the required exclusions take entries away, in exclude mode
  // they are added, so in both they end up outside the tunnel.
  SplitConfig config = settings.split_config;
  auto required = required_exclusions(fixed_addresses, connector_routes);
  if (config.mode == SplitConfig::Include) {
    drop_conflicts(config, required);
  } else {
    config.ips.insert(config.ips.end(), required.begin(), required.end());
    for (std::string_view host : product::device_management_hosts) {
      config.hosts.push_back({.host = std::string(host)});
    }
  }
  // Only reports the reason. The configuration is returned all the same, with the local network's
  // fields empty.
  if (auto lan = usable_network(settings, network); !lan) {
    LOG_WARN("Failed to get valid LAN range for split tunnel configuration")
        .with("reason", lan.error())
        .with("network_info", network.to_line());
  }
  return {std::move(config), lan_range_config(settings, network)};
}

std::vector<ip::Network> exclude_addrs_from(const std::optional<IpRange>& inside,
                                            const ActiveSplitConfig& active) {
  // No range and an empty range differ: the first gives nothing, the second inverts to all
  // addresses. The two parts are joined without merging and may overlap.
  if (!inside) return {};
  auto networks = active.all_excluded_ips();
  std::ranges::copy(inside->invert().networks(), std::back_inserter(networks));
  return networks;
}

// Each chosen endpoint becomes one pair per port, with only its own family filled in. An IPv4
// endpoint with port 0 under Masque gives four pairs, for 443, 4443, 8095 and 8443; one with port
// 500 gives a single pair.
std::vector<registration::VaylSocketAddrPair> gather_override_ips(
    const settings::GlobalConfiguration& settings, const registration::Registration& registration) {
  auto selected = settings::select_vayl_endpoints(settings);
  if (!selected) return registration.config.endpoints;

  using Ports = std::vector<std::uint16_t>;
  bool is_masque =
      registration.config.tunnel_key_data.tunnel_type == settings::VaylTunnelProtocol::Masque;
  Ports default_ports = is_masque ? Ports{443, 4443, 8095, 8443} : Ports{2408, 500, 1701, 4500};
  std::vector<registration::VaylSocketAddrPair> pairs;
  for (const ip::SocketAddress& endpoint : *selected) {
    for (std::uint16_t port : endpoint.port == 0 ? default_ports : Ports{endpoint.port}) {
      auto& pair = pairs.emplace_back();
      (endpoint.address.is_v6() ? pair.v6 : pair.v4) = {endpoint.address, port, endpoint.scope};
    }
  }
  return pairs;
}

}  // namespace split_tunnel
