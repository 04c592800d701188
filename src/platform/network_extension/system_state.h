// All that the stand-in system knows. For this module, for /sbin/launchd, and for tests that play
// it.

#pragma once

#include <functional>
#include <map>

#include "network_extension/system_extensions.h"
#include "network_extension/vpn_preferences.h"

namespace network_extension {

struct SystemState {
  struct Tunnel {
    VpnConfiguration configuration;
    VpnStatus status = VpnStatus::disconnected;
    bool is_managed = false;  // by an administrator

    bool operator==(const Tunnel&) const = default;
  };

  Tunnel* find(std::uint64_t id);
  Tunnel& add(VpnConfiguration configuration);
  bool can_run(const VpnConfiguration& configuration) const;  // it and its extension are enabled

  bool user_approves = false;  // until then, extensions wait and new configurations are refused
  bool policy_blocks = false;
  bool policy_allows = false;  // nobody is asked about an extension
  std::uint64_t last_id = 0;
  std::map<std::string, ExtensionProperties> extensions;
  std::vector<Tunnel> tunnels;
};

Result<SystemState> read_state();
// Under a lock among processes. What `change` has done is kept unless it fails.
Result<> change_state(const std::function<Result<>(SystemState&)>& change);

std::string extension_program(const std::string& identifier);

}  // namespace network_extension
