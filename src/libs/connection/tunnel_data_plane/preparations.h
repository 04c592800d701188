// What the daemon does around a tunnel, whichever process carries it.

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

split_tunnel::ConnectionRouting connection_routing(
    const connection_config::ConnectionConfig& config, const DnsSplit& dns_split);

// Closes all that will go through the tunnel, before there is one.
firewall::FirewallTransactionBuilder make_preconnect_firewall_transaction(
    const split_tunnel::TunnelRouting& routing, const split_tunnel::FixedIps& fixed);
void allow_dns_resolvers(firewall::FirewallTransactionBuilder& transaction,
                         const connection_config::ConnectionConfig& config,
                         const DnsSplit& dns_split);

// Nothing connects unfiltered: a failure of the firewall is one of the start.
connection_errors::VaylStartupError firewall_failure(const firewall::Error& error);
async::Task<connection_errors::StartupResult<>> commit(
    firewall::FirewallTransactionBuilder transaction, firewall::FirewallCommander firewall);

}  // namespace tunnel_data_plane
