// The facts that the home screen shows beside the tunnel's state.

#pragma once

#include <optional>

#include "home/tunnel_connection_logic.h"
#include "machine/network_interface.h"
#include "repositories/repositories.h"
#include "state/state.h"

namespace home {

// Each part is shown as soon as it is known, whatever the others do.
struct UIStatusMessageState {
  std::optional<repositories::CompositeAppSettings> setting_data;
  std::optional<machine::IfaceKind> iface_kind;  // of the primary interface
  bool is_guild = false;                         // registered with an organisation
  std::optional<ipc_manager::DaemonConnectionProblem> daemon_connection_problem;
  std::optional<machine::TunMtuState> tunnel_mtu_state;  // of the present connection
  bool is_edge_silent = false;       // it has not answered an attempt for some seconds
  bool has_met_login_page = false;   // the daemon has, in the place of the edge
  bool wants_network_login = false;  // the network lets nothing pass before that, says the system
  bool operator==(const UIStatusMessageState&) const = default;

  // Whether the user may disconnect.
  bool is_connection_toggle_available() const;
  // Whether there is a connection as far as the app knows.
  bool is_connected(const TunnelConnectionState& tunnel) const {
    return tunnel.is_connected() && !daemon_connection_problem;
  }
};

class UIStatusMessageKeeper {
 public:
  // The arguments must outlive this object.
  UIStatusMessageKeeper(const ipc_manager::IpcManager& manager,
                        repositories::Repositories& repositories,
                        const TunnelConnectionLogic& tunnel);

  const state::State<UIStatusMessageState>& state() const { return state_; }

 private:
  void watch_edge(const TunnelConnectionState& tunnel);
  void on_update(const vayl_ipc::TransientUpdate& update);
  async::Task<> notice_silence();

  state::State<UIStatusMessageState> state_;
  bool is_connecting_ = false;
  state::Following settings_, network_, registration_, problem_, tunnel_, updates_;
  async::TaskHandle<> waiting_for_edge_;
};

}  // namespace home
