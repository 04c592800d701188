// The desired VPN configuration of the app, and the rules by which it recognises its own.

#pragma once

#include <optional>
#include <vector>

#include "vpn_lifecycle/system.h"

namespace vpn_lifecycle {

enum class OnDemandPolicy { arm, disarm };

struct DesiredVpnConfig {
  std::optional<bool> enforce_routes;  // none: as it is

  // Without a policy, neither function looks at on-demand.
  void apply_to(VpnConfiguration& configuration, std::optional<OnDemandPolicy> policy = {}) const;
  bool is_met_by(const VpnConfiguration& configuration,
                 std::optional<OnDemandPolicy> policy = {}) const;
};

void set_on_demand(VpnConfiguration& configuration, OnDemandPolicy policy);
bool is_on_demand_disarmed(const VpnConfiguration& configuration);

bool is_own(const VpnConfiguration& configuration);

// Of several configurations, one that an administrator has installed for the app takes precedence.
// Only configurations that the app has made itself count as surplus.
struct Partition {
  std::optional<VpnConfiguration> primary;
  std::vector<VpnConfiguration> surplus;
};
Partition partition_configurations(std::vector<VpnConfiguration> own);

}  // namespace vpn_lifecycle
