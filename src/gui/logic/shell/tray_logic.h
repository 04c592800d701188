// The menu of the icon in the menu bar.

#pragma once

#include <string>
#include <vector>

#include "settings_keeper/settings_keeper.h"
#include "shell/banners.h"
#include "shell/window_logic.h"

namespace shell {

struct TrayState {
  home::TunnelConnectionState tunnel;
  // While there is one, nobody knows whether the tunnel is still in that state.
  std::optional<ipc_manager::DaemonConnectionProblem> problem;
  bool can_toggle = true;                      // connect or disconnect
  bool needs_attention = false;                // the icon says so
  std::vector<vayl_ipc::OperationMode> modes;  // none before the device is registered
  std::optional<vayl_ipc::OperationMode> current_mode;
  bool is_gatefold = false;
  bool operator==(const TrayState&) const = default;
};

struct TrayItem {
  enum Kind : std::uint8_t { status, toggle_connection, mode, open, quit };
  Kind kind{};
  texts::Text label;
  bool is_enabled = true;
  bool is_checked = false;
  vayl_ipc::OperationMode operation_mode{};  // of a mode
};

std::vector<TrayItem> tray_menu(const TrayState& state, const texts::QuorvaneLocalizations& texts);

class TrayLogic {
 public:
  struct Sources {
    home::TunnelConnectionLogic& tunnel;
    const home::UIStatusMessageKeeper& status;
    settings_keeper::SettingsKeeper& settings;
    const onboarding::Orchestrator& orchestrator;
    const BannerKeeper& banners;
    sign_in::ReauthController& reauth;
    WindowLogic& window;
    const host::AppUpdater& updater;
  };
  // The objects in `sources` must outlive this one.
  explicit TrayLogic(Sources sources);

  const state::State<TrayState>& state() const { return state_; }

  void select(const TrayItem& item);
  void click_icon();

 private:
  void update();

  Sources sources_;
  state::State<TrayState> state_;
  std::vector<state::Following> followings_;
};

}  // namespace shell
