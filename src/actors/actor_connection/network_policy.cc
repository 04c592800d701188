/*
 * Turns one set of network changes into a choice for the connection: reconnect, end the wait for
 * the DNS restore, reapply DNS, or do nothing. The choice is a cascade in which the first match
 * wins, so the order of its tests is part of the rule. The smaller functions answer separate
 * questions about the same data and take the first entry of an interface list as the primary one
 * of its address family. Everything is computed from the arguments, with no state kept between
 * calls.
 */
#include "actor_connection/network_policy.h"

#include <algorithm>

#include "settings/global_configuration.h"
#include "settings/queries.h"

namespace actor_connection {

using enum network_info::NetworkChangeDisposition;
using network_info::Interface;
using network_info::NetworkChanges;
using network_info::NetworkInfo;
using settings::OperationMode;

namespace {

// Only the first entry counts: an address that has moved to second place is reported as not found,
// and so is any address when the list is empty.
bool begins_with_address(const std::vector<Interface>& interfaces, const ip::Address& address) {
  return !interfaces.empty() && interfaces.front().addr == address;
}

// Whether the tunnel's local address is gone. A tunnel survives a change of the other address
// family, and any change that leaves its address in place.
bool has_lost_its_source(const NetworkChanges& changes, const std::optional<ip::Address>& source) {
  bool v4_changed = changes.contains(Ipv4PrimaryInterfaceChanged);
  bool v6_changed = changes.contains(Ipv6PrimaryInterfaceChanged);
  // Without a known source there is nothing to compare, so a change of either family counts as a
  // loss.
  if (!source) return v4_changed || v6_changed;
  if (source->is_v4()) return v4_changed && !begins_with_address(changes.to.v4_ifaces, *source);
  return v6_changed && !begins_with_address(changes.to.v6_ifaces, *source);
}

}  // namespace

bool outdates_split_tunnel_cache(const NetworkChanges& changes,
                                 const settings::GlobalConfiguration& settings) {
  bool resolves_for_a_tunnel =
      has_tunnel(settings.operation_mode) && proxies_dns(settings.operation_mode);
  // A set that also records the daemon's own servers being added or removed does not outdate the
  // cache.
  bool is_own_doing =
      changes.contains(AddedVaylDnsServers) || changes.contains(RemovedVaylDnsServers);
  return changes.contains(DnsServersChanged) && !is_own_doing && resolves_for_a_tunnel &&
         !settings.disable_auto_fallback;
}

bool is_another_uplink(const NetworkChanges& changes) {
  return changes.contains(PrimaryInterfacesChanged) ||
         changes.contains(Ipv4PrimaryInterfaceChanged) ||
         changes.contains(Ipv6PrimaryInterfaceChanged) || changes.contains(SsidChanged);
}

std::vector<ip::Address> uplink_addresses(const NetworkInfo& network) {
  std::vector<ip::Address> addresses;
  // IPv4 comes first, but the position does not tell the family: with IPv6 alone, its address is
  // at index 0.
  for (const auto* interfaces : {&network.v4_ifaces, &network.v6_ifaces})
    if (!interfaces->empty()) addresses.push_back(interfaces->front().addr);
  return addresses;
}

bool has_primary_named(const NetworkInfo& network, const std::string& name) {
  auto begins_with_it = [&](const std::vector<Interface>& interfaces) {
    return !interfaces.empty() && interfaces.front().name == name;
  };
  return begins_with_it(network.v4_ifaces) || begins_with_it(network.v6_ifaces);
}

bool lists_own_resolver(const NetworkInfo& network) {
  return std::ranges::any_of(network.all_dns_servers(), network_info::is_advertised_dns_target);
}

NetworkResponse respond_to_network_changes(const NetworkChanges& changes,
                                           const settings::GlobalConfiguration& settings,
                                           const Standing& standing) {
  // Stands before the test for an empty set, so an outdated tunnel reconnects even when nothing
  // has changed.
  if (has_lost_its_source(changes, standing.tunnel_source) || standing.is_outdated)
    return NetworkResponse::Reconnect;
  if (changes.contains(CaptiveNetworkDetected) && !standing.is_connected)
    return NetworkResponse::Reconnect;
  if (changes.empty() && !changes.to.should_reapply(network_info::advertised_dns_targets))
    return NetworkResponse::Nothing;
  // Stands before the exit for proxy mode, so the delay ends in that mode too.
  if (standing.awaits_dns_restore &&
      (changes.contains(DnsServersChanged) || changes.contains(RemovedVaylDnsServers)))
    return NetworkResponse::EndDnsRestoreDelay;
  if (settings.operation_mode == OperationMode::VaylProxy) return NetworkResponse::Nothing;
  // The connect that follows is refused, and its status says that the network is trusted.
  if (changes.to.is_trusted(settings.disable_for_networks)) return NetworkResponse::Reconnect;
  return NetworkResponse::ReapplyDns;
}

}  // namespace actor_connection
