#pragma once

#include "vpn_lifecycle/configuration.h"
#include "vpn_lifecycle/preferences.h"

namespace vpn_lifecycle {

// Brings the app's VPN configuration into the desired state. It has no state of its own: each
// operation loads the configurations again. Callers hold the VPN operation lock.
class VpnConfigProvisioner {
 public:
  VpnConfigProvisioner(DesiredVpnConfig desired, VpnManagerOperations* system,
                       async::CancellationToken cancellation = {})
      : desired_(desired), preferences_(system, std::move(cancellation)) {}

  // Without a policy, the user has asked for this: a configuration is made if there is none, which
  // the user approves. With a policy it runs unattended: it makes none, and checks what the system
  // has stored.
  async::Task<Result<>> provision_configuration(std::optional<OnDemandPolicy> policy);
  async::Task<Result<>> start_tunnel();

  // An administrator's configuration stays armed. Its tunnel is stopped all the same, which takes
  // back its network settings: the one that the system starts next has none.
  enum class Stopped { down, disconnect_unconfirmed };
  async::Task<Result<Stopped>> stop_and_disarm_on_demand();

  // Disarms and stops every tunnel while `should_continue` is true. An administrator's
  // configuration cannot be disarmed: the system ends its extension when it replaces that, and
  // starts the next one.
  async::Task<Result<>> prepare_for_system_extension_replacement(
      std::function<bool()> should_continue, bool strict);

  async::Task<Result<bool>> is_active_or_armed();

 private:
  async::Task<Result<std::optional<VpnConfiguration>>> find_configuration(bool strict);
  Result<> verify(const VpnConfiguration& stored, OnDemandPolicy policy) const;
  async::Task<Result<>> disarm(VpnConfiguration* configuration, bool strict);
  async::Task<Result<>> stop_all(std::vector<VpnConfiguration> configurations);

  DesiredVpnConfig desired_;
  Preferences preferences_;
};

}  // namespace vpn_lifecycle
