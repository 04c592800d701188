// How the device's traffic reaches the service, for the connectivity screen and the home screen;
// and whether it really does, on the devices of organisations.

#pragma once

#include <optional>
#include <string>

#include "connectivity/connectivity_verifier.h"
#include "home/tunnel_connection_logic.h"
#include "repositories/repositories.h"

namespace connectivity {

// All but the last is known while connected only, and while the daemon answers. The settings and
// the tunnel's state have owners of their own.
struct ConnectivityState {
  std::optional<std::string> colo;  // the data centre
  std::optional<std::string> tunnel_protocol_display_name;
  bool post_quantum_enabled = false;
  std::optional<std::string> interface_v4, interface_v6;  // the tunnel's addresses, if it has any
  ConnectivityVerificationStatus verification_status{};
  bool operator==(const ConnectivityState&) const = default;

  bool has_connectivity_cert_error() const {
    return verification_status == ConnectivityVerificationStatus::cert_error;
  }
};

class ConnectivityKeeper {
 public:
  // The arguments taken by reference must outlive this object.
  ConnectivityKeeper(const ipc_manager::IpcManager& manager,
                     repositories::Repositories& repositories,
                     const home::TunnelConnectionLogic& tunnel,
                     Verify verify = verify_connectivity);

  const state::State<ConnectivityState>& state() const { return state_; }

  // Replaces the device's encryption keys.
  async::Task<vayl_ipc::IpcResult<>> rotate_keys() { return calls_.rotate_keys(); }

 private:
  void update();
  void begin_reading();
  void update_interface();
  void update_verification();
  async::Task<> read_stats();
  std::optional<ConnectivityProbeTarget> choose_target() const;
  async::Task<> keep_verifying();

  const ipc_manager::IpcManager& manager_;
  const ipc_manager::DaemonCalls& calls_;
  repositories::Repositories& repositories_;
  const home::TunnelConnectionLogic& tunnel_;
  Verify verify_;
  state::State<ConnectivityState> state_;
  bool is_connected_ = false;
  std::optional<ConnectivityProbeTarget> target_;
  state::Following tunnels_, settings_, networks_, statuses_, problems_;
  async::TaskHandle<> reading_;
  async::TaskHandle<> verifying_;
};

}  // namespace connectivity
