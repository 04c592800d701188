// The daemon's work before a tunnel starts, whether the daemon or the extension carries it.

#pragma once

#include "connection_config/connection_config.h"
#include "edge/connection_choices.h"
#include "firewall/transaction.h"
#include "split_tunnel/routing_plan.h"
#include "tunnel_data_plane/data_plane.h"

namespace tunnel_data_plane {

using DnsSplit = std::optional<connection_config::DnsResolverSplitConfig>;

edge::EdgeProtocolChoice protocol_choice(settings::VaylTunnelProtocol of_registration,
                                         settings::MasqueProtocolSettings masque);

// The MTU for the device: what somebody has set, as far as the protocol can carry it over Ethernet,
// or the default.
std::uint64_t device_mtu(const settings::GlobalConfiguration& settings,
                         settings::VaylTunnelProtocol of_registration);

// For the network as it is now: its addresses may have come since the start began.
split_tunnel::ConnectionRouting connection_routing(
    const connection_config::ConnectionConfig& config, const DnsSplit& dns_split);

// Blocks all traffic that will go through the tunnel before the tunnel exists.
firewall::FirewallTransactionBuilder make_preconnect_firewall_transaction(
    const split_tunnel::TunnelRouting& routing, const split_tunnel::FixedIps& fixed);
void allow_dns_resolvers(firewall::FirewallTransactionBuilder& transaction,
                         const connection_config::ConnectionConfig& config,
                         const DnsSplit& dns_split);
// Opens the filter for the resolvers that can only be reached beside the tunnel. Without a DNS
// proxy the system asks them; with one the proxy does, for the names of the local network.
void allow_network_resolvers(firewall::FirewallTransactionBuilder& transaction,
                             std::span<const ip::Address> resolvers,
                             const network_info::NetworkInfo& network);

// A failure of the firewall makes the start fail, so that nothing connects without a filter.
connection_errors::VaylStartupError firewall_failure(const firewall::Error& error);
async::Task<connection_errors::StartupResult<>> commit(
    firewall::FirewallTransactionBuilder transaction, firewall::FirewallCommander firewall);

}  // namespace tunnel_data_plane
