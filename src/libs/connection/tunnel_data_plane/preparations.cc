/*
 * Turns the settings and the current network into what a tunnel start needs: the edge protocol,
 * the device MTU, the routing inputs and the firewall rules. Nothing here keeps state: callers own
 * the transaction builder, the allow functions add rules to it, and only commit sends them to the
 * firewall. The protocol choice decides the cap on the MTU. The DNS split shapes both the routing
 * and the resolver rules, so both have to be given the same split to agree.
 */
#include "tunnel_data_plane/preparations.h"

#include <algorithm>

#include "edge_dialer/connection_settings.h"
#include "settings/global_configuration.h"

namespace tunnel_data_plane {

using connection_errors::VaylStartupError;
using edge::EdgeProtocolChoice;
using firewall::FirewallTransactionBuilder;

EdgeProtocolChoice protocol_choice(settings::VaylTunnelProtocol of_registration,
                                   settings::MasqueProtocolSettings masque) {
  // The registration outranks the settings: with a WireGuard registration the MASQUE version is
  // not looked at.
  if (of_registration == settings::VaylTunnelProtocol::Wireguard)
    return EdgeProtocolChoice::Wireguard;
  switch (masque.http_version) {
    case settings::MasqueHttpVersion::H2Only:
      return EdgeProtocolChoice::MasqueH2;
    case settings::MasqueHttpVersion::H3Only:
      return EdgeProtocolChoice::MasqueH3;
    case settings::MasqueHttpVersion::H3WithH2Fallback:
      break;
  }
  return EdgeProtocolChoice::MasqueH3WithH2Fallback;
}

std::uint64_t device_mtu(const settings::GlobalConfiguration& settings,
                         settings::VaylTunnelProtocol of_registration) {
  // An override of 1500 becomes 1420 here, while one of 1280 stays as it is.
  constexpr std::uint64_t most_over_wireguard = 1420;
  // The caps below apply to an override only; the default is returned before the protocol is
  // considered.
  if (!settings.override_tunnel_mtu) return default_mtu;
  switch (protocol_choice(of_registration, settings.masque_settings)) {
    case EdgeProtocolChoice::Wireguard:
      return std::min(*settings.override_tunnel_mtu, most_over_wireguard);
    // HTTP/2 runs over TCP, which cuts its stream into segments itself, so the override needs no
    // cap.
    case EdgeProtocolChoice::MasqueH2:
      return *settings.override_tunnel_mtu;
    case EdgeProtocolChoice::MasqueH3:
    case EdgeProtocolChoice::MasqueH3WithH2Fallback:
      break;
  }
  // The fallback choice shares the HTTP/3 cap, because such a connection may well run over HTTP/3.
  return std::min<std::uint64_t>(*settings.override_tunnel_mtu, edge_dialer::largest_http3_packet);
}

split_tunnel::ConnectionRouting connection_routing(
    const connection_config::ConnectionConfig& config, const DnsSplit& dns_split) {
  split_tunnel::ConnectionRouting routing{
      .fixed = config.fixed_ips,
      .lan = split_tunnel::lan_range_config(*config.settings, config.network_info.value())};
  // The conditional picks one of two lists to assign to, so the resolver addresses end up either
  // included or excluded, never both. Without a split, both lists keep their defaults.
  if (dns_split)
    (dns_split->inside_tunnel ? routing.extra_included : routing.extra_excluded) = dns_split->ips();
  return routing;
}

FirewallTransactionBuilder make_preconnect_firewall_transaction(
    const split_tunnel::TunnelRouting& routing, const split_tunnel::FixedIps& fixed) {
  // Included and excluded anycast addresses go into one list, copied because the fixed addresses
  // are shared and const.
  std::vector<ip::Address> anycast = fixed.anycast_excludes;
  anycast.insert(anycast.end(), fixed.anycast_includes.begin(), fixed.anycast_includes.end());
  FirewallTransactionBuilder transaction;
  // This only fills the builder; the firewall is unchanged until the caller commits it.
  split_firewall_operation(routing, {calculate_include_ip_range_from_routing(routing), anycast})
      .apply_to(transaction);
  return transaction;
}

void allow_dns_resolvers(FirewallTransactionBuilder& transaction,
                         const connection_config::ConnectionConfig& config,
                         const DnsSplit& dns_split) {
  // One local copy serves both arguments below, so the resolvers and the network they are judged
  // against come from the same moment.
  const network_info::NetworkInfo network = config.network_info.value();
  allow_network_resolvers(transaction, network.non_vayl_dns_servers(), network);
  if (!dns_split) return;
  if (dns_split->inside_tunnel) {
    transaction.allow_dns_resolvers_in_tunnel(dns_split->endpoints, dns_split->protocols);
  } else {
    transaction.allow_dns_resolvers(dns_split->endpoints, dns_split->protocols);
  }
}

void allow_network_resolvers(FirewallTransactionBuilder& transaction,
                             std::span<const ip::Address> resolvers,
                             const network_info::NetworkInfo& network) {
  std::vector<ip::Address> allowed;
  // Resolvers that are not beside the tunnel are dropped. If none is left, the empty list is still
  // handed to the transaction.
  for (const auto& resolver : split_tunnel::resolvers_beside_tunnel(resolvers, network))
    allowed.push_back(resolver.address);
  transaction.allow_network_resolvers(std::move(allowed));
}

VaylStartupError firewall_failure(const firewall::Error& error) {
  return VaylStartupError::io({error::IoKind::other, error}, "commit firewall rules");
}

// The builder and the commander are taken by value, so the coroutine owns them while it is
// suspended in the commit.
async::Task<connection_errors::StartupResult<>> commit(FirewallTransactionBuilder transaction,
                                                       firewall::FirewallCommander firewall) {
  auto committed = co_await transaction.commit(firewall);
  if (!committed) co_return std::unexpected(firewall_failure(committed.error()));
  co_return {};
}

}  // namespace tunnel_data_plane
