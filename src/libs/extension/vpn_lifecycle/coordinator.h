#pragma once

#include "async/semaphore.h"
#include "vpn_lifecycle/installer.h"
#include "vpn_lifecycle/operation_lock.h"
#include "vpn_lifecycle/provisioner.h"

namespace vpn_lifecycle {

// Runs the operations that the app's windows request, one at a time in their order, each under the
// VPN operation lock. A new approval or replacement supersedes earlier ones of the same kind; those
// stop where they can and report that there was nothing to do. For tasks of the main thread.
class VpnOperationCoordinator {
 public:
  VpnOperationCoordinator(VpnConfigProvisioner* provisioner, SysexInstaller* installer)
      : provisioner_(provisioner), installer_(installer) {}

  enum class Replacement { none, replaced };

  async::Task<Result<>> install_system_extension();
  async::Task<Result<>> approve_vpn_configuration();
  async::Task<Result<Replacement>> replace_system_extension();
  // At the launch: an outdated one, unless a tunnel runs or may start by itself.
  async::Task<Result<Replacement>> replace_system_extension_if_needed();

 private:
  using IsCurrent = std::function<bool()>;
  struct Turn {
    async::Semaphore::Permit in_this_process;
    fs::ExclusiveFileLock among_processes;
  };

  IsCurrent supersede();
  async::Task<Result<std::optional<Turn>>> wait_for_turn(IsCurrent is_current);  // none: superseded
  async::Task<Result<Replacement>> replace(IsCurrent is_current);

  VpnConfigProvisioner* provisioner_;
  SysexInstaller* installer_;
  std::uint64_t generation_ = 0;
  async::Semaphore queue_{1};
};

}  // namespace vpn_lifecycle
