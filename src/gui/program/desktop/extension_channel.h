/*
 * Declares the channel between the app and its packet-tunnel extension, which owns the whole chain
 * from the system's calls up to the coordinator. The members point to one another, so their order
 * matters.
 */
#pragma once

#include "host/host.h"
#include "vpn_lifecycle/coordinator.h"

namespace desktop {

// The packet-tunnel extension and its VPN configuration, by the system's own calls.
class ExtensionChannel final : public host::SystemExtension {
 public:
  // The opener outlives it.
  explicit ExtensionChannel(host::Opener& opener);

  async::Task<host::SysexInstallState> get_status() override;
  async::Task<Result> install() override;
  async::Task<Result> replace() override;
  async::Task<Result> approve_vpn_config() override;
  void open_system_settings_for_approval() override;
  bool open_system_settings_for_vpn() override;
  const state::Events<host::SysexInstallState>& states() const override { return states_; }

 private:
  void open_settings(std::string address);
  async::Task<> replace_if_outdated();

  host::Opener& opener_;
  vpn_lifecycle::SystemExtensionRequests extensions_;
  vpn_lifecycle::VpnManagerOperations preferences_;
  // Takes the address of `extensions_`, as the next two do of members above them. Members are
  // built from top to bottom and destroyed in reverse, so each pointer's target outlives its user.
  vpn_lifecycle::SysexInstaller installer_{&extensions_};
  vpn_lifecycle::VpnConfigProvisioner provisioner_{{}, &preferences_};
  vpn_lifecycle::VpnOperationCoordinator coordinator_{&provisioner_, &installer_};
  state::Events<host::SysexInstallState> states_;
  // The two handles stand last and are destroyed first, while the members that their tasks use
  // still exist.
  async::TaskHandle<bool> opening_;
  async::TaskHandle<> replacing_;
};

}  // namespace desktop
