// What the app wants its VPN configuration to be, and how it tells its own from others.

#pragma once

#include <optional>
#include <vector>

#include "vpn_lifecycle/system.h"

namespace vpn_lifecycle {

enum class OnDemandPolicy { arm, disarm };

struct DesiredVpnConfig {
  std::optional<bool> enforce_routes;  // none: as it is

  // Each leaves on-demand alone when it is given no policy.
  void apply_to(VpnConfiguration& configuration, std::optional<OnDemandPolicy> policy = {}) const;
  bool is_met_by(const VpnConfiguration& configuration,
                 std::optional<OnDemandPolicy> policy = {}) const;
};

void set_on_demand(VpnConfiguration& configuration, OnDemandPolicy policy);
bool is_on_demand_disarmed(const VpnConfiguration& configuration);

bool is_own(const VpnConfiguration& configuration);

// Of several, one that somebody else has made for the app comes first; only the app's own making is
// ever surplus.
struct Partition {
  std::optional<VpnConfiguration> primary;
  std::vector<VpnConfiguration> surplus;
};
Partition partition_configurations(std::vector<VpnConfiguration> own);

}  // namespace vpn_lifecycle
