/*
 * Writes the app's wishes into a VPN configuration, checks whether one already meets them, and
 * sorts the configurations found into the one to use and those that are surplus. The check reuses
 * apply_to() on a copy, so a setting added there is compared as well. On-demand is handled apart
 * from the rest, since a caller may leave it alone.
 */
#include "vpn_lifecycle/configuration.h"

#include <algorithm>

#include "product/packet_tunnel.h"

namespace vpn_lifecycle {

using network_extension::OnDemandRule;

void DesiredVpnConfig::apply_to(VpnConfiguration& configuration,
                                std::optional<OnDemandPolicy> policy) const {
  configuration.provider_bundle_identifier = product::packet_tunnel_identifier;
  configuration.server_address = configuration.localized_description = product::vpn_name;
  if (enforce_routes) configuration.enforce_routes = *enforce_routes;
  configuration.include_all_networks = configuration.exclude_local_networks =
      configuration.disconnect_on_sleep = false;
  configuration.is_enabled = true;
  if (policy) set_on_demand(configuration, *policy);
}

bool DesiredVpnConfig::is_met_by(const VpnConfiguration& configuration,
                                 std::optional<OnDemandPolicy> policy) const {
  VpnConfiguration wanted = configuration;
  // No policy is passed, so the copy keeps its on-demand settings and the comparison can't fail on
  // them.
  apply_to(wanted);
  if (wanted != configuration) return false;
  // Arming is judged more loosely than set_on_demand() writes it: further rules beside a connect
  // rule are accepted. Disarmed means switched off and without rules.
  if (policy != OnDemandPolicy::arm) return !policy || is_on_demand_disarmed(configuration);
  return configuration.is_on_demand_enabled &&
         std::ranges::count(configuration.on_demand_rules, OnDemandRule::connect) > 0;
}

void set_on_demand(VpnConfiguration& configuration, OnDemandPolicy policy) {
  configuration.is_on_demand_enabled = policy == OnDemandPolicy::arm;
  configuration.on_demand_rules.assign(policy == OnDemandPolicy::arm ? 1 : 0,
                                       OnDemandRule::connect);
}

bool is_on_demand_disarmed(const VpnConfiguration& configuration) {
  return !configuration.is_on_demand_enabled && configuration.on_demand_rules.empty();
}

bool is_own(const VpnConfiguration& configuration) {
  const auto& provider = configuration.provider_bundle_identifier;
  return !provider || *provider == product::packet_tunnel_identifier;
}

Partition partition_configurations(std::vector<VpnConfiguration> own) {
  if (own.empty()) return {};
  // The search is for the first one that the app did not install. Given app A, administrator's B
  // and app C, B becomes primary and A and C surplus; given A and C alone, A is primary and C
  // surplus.
  auto primary = std::ranges::find(own, false, &VpnConfiguration::app_installed);
  if (primary == own.end()) primary = own.begin();
  Partition partition = {*primary, {}};
  own.erase(primary);
  std::ranges::copy_if(own, std::back_inserter(partition.surplus),
                       &VpnConfiguration::app_installed);
  return partition;
}

}  // namespace vpn_lifecycle
