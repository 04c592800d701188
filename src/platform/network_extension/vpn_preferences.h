// The VPN configurations that the system keeps. All of this blocks.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "network_extension/error.h"

namespace network_extension {

enum class VpnStatus { invalid, disconnected, connecting, connected, reasserting, disconnecting };
inline bool is_down(VpnStatus status) { return status <= VpnStatus::disconnected; }

enum class OnDemandRule { connect, connect_if_needed, other };

// A copy of one whose tunnel a provider carries. Changes reach the system by a save.
struct VpnConfiguration {
  std::uint64_t id = 0;          // 0 until it has been saved
  std::uint64_t generation = 0;  // a save of a copy that is not of the latest fails as stale

  std::optional<std::string> provider_bundle_identifier;
  std::string server_address;
  std::string localized_description;
  bool app_installed = false;  // the app's mark among the provider's own entries
  bool enforce_routes = false;
  bool include_all_networks = false;
  bool exclude_local_networks = false;
  bool disconnect_on_sleep = false;
  bool is_enabled = false;
  bool is_on_demand_enabled = false;
  std::vector<OnDemandRule> on_demand_rules;

  bool operator==(const VpnConfiguration&) const = default;
};

// Whether the system starts its tunnel by itself.
bool is_armed_to_connect(const VpnConfiguration& configuration);

Result<std::vector<VpnConfiguration>> load_all_configurations();
Result<VpnConfiguration> load_configuration(std::uint64_t id);
// Answers its id. A new one needs the user's approval; an administrator's cannot be changed.
Result<std::uint64_t> save_configuration(const VpnConfiguration& configuration);
Result<> remove_configuration(std::uint64_t id);

// Starting and stopping return at once; the status follows.
Result<> start_tunnel(std::uint64_t id);
void stop_tunnel(std::uint64_t id);
VpnStatus tunnel_status(std::uint64_t id);

// A file that is replaced whenever a status, a configuration or an extension has changed.
std::string change_marker();

}  // namespace network_extension
