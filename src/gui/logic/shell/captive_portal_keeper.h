#pragma once

#include <string>

#include "home/tunnel_connection_logic.h"
#include "host/host.h"

namespace shell {

struct CaptivePortalState {
  std::string portal_url;       // empty: there is none
  bool browser_opened = false;  // for this portal
  bool operator==(const CaptivePortalState&) const = default;
};

// Opens the page on which the network wants a login, and closes it when the daemon has connected or
// given up.
class CaptivePortalKeeper {
 public:
  // The arguments must outlive this object.
  CaptivePortalKeeper(const ipc_manager::IpcManager& manager,
                      const home::TunnelConnectionLogic& tunnel, host::WebWindow& window);

  // Tells of no portal while there is no network: the user may have left the one that wants a
  // login.
  const state::State<CaptivePortalState>& state() const { return state_; }
  // The user wants to see it again.
  void open();

 private:
  void on_tunnel(const home::TunnelConnectionState& now);
  void on_detected(std::string url);
  void clear();
  void publish();
  async::Task<> open_page();

  host::WebWindow& window_;
  CaptivePortalState portal_;
  bool has_network_ = true;
  state::State<CaptivePortalState> state_;
  state::Following updates_, tunnels_;
  async::TaskHandle<> opening_;
};

}  // namespace shell
